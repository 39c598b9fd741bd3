/** Texts of about `length` characters, each built to make one naive pattern search quadratic. */
export function hostileTexts(length: number): string[] {
  const flood = (piece: string): string => piece.repeat(Math.ceil(length / piece.length));
  return [
    flood("\n"),
    flood("eyJ-"),
    flood("sk-"),
    flood("Bearer "),
    flood("-----BEGIN PRIVATE KEY-----"),
    flood("TOKEN=abcdefgh\n"),
    `TOKEN="${flood('\\"')}`,
    flood("://token: "),
    flood("Bearer abcdefghijklmnopqrstuvwxyz "),
    `a${flood("_")}token=abcdefgh`,
    `${flood("![")})`,
    flood("[a]("),
    flood("[a]["),
    flood("**a "),
    flood("````a\n```\n"),
  ];
}
