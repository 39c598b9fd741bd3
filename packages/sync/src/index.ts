export { decryptAESGCM, decryptAESGCMString, encryptAESGCM, encryptAESGCMString } from "./aesGcm";
export { decryptBox, encryptBox, getPublicKeyForBox } from "./anonymousBox";
export {
  decodeBase64,
  decodeHex,
  decodeUTF8,
  encodeBase64,
  encodeHex,
  encodeUTF8,
  normalizeNFKD,
} from "./codecs";
export { type ConversationForkEncryption, Encryption } from "./encryption";
export { EncryptionCache } from "./encryptionCache";
export { AES256Encryption, BoxEncryption, type RecordEncryptor } from "./recordEncryptors";
export {
  deriveKey,
  deriveSecretKeyTreeChild,
  deriveSecretKeyTreeRoot,
  hmac_sha512,
  type SecretKeyTreeNode,
} from "./secretKeyTree";
export { SessionEncryption } from "./sessionEncryption";
export type { DecryptedSessionMessage, EncryptedSessionMessage } from "./sessionMessages";
