/** Providers speak standard OAuth, so these are the names of RFC 6749 and RFC 7636. */
export const OAUTH_PARAMETERS = {
  code: "code",
  codeChallenge: "code_challenge",
  codeChallengeMethod: "code_challenge_method",
  codeVerifier: "code_verifier",
  error: "error",
  errorDescription: "error_description",
} as const;
