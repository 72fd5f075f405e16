/**
 * The parts of the Matrix SDK that the core uses. Its own client, with calls, timelines and all that it keeps of rooms, is
 * four fifths of it, and stays out of the build and of the memory: import nothing of the SDK but from here, types apart.
 */
export { MatrixHttpApi } from "matrix-js-sdk/lib/http-api/index.js";
export { isValidAuthMetadata, OAuth2 } from "matrix-js-sdk/lib/oauth/index.js";
export { initRustCrypto } from "matrix-js-sdk/lib/rust-crypto/index.js";
export { calculateKeyCheck } from "matrix-js-sdk/lib/secret-storage.js";
export { default as decryptAESSecretStorageItem } from "matrix-js-sdk/lib/utils/decryptAESSecretStorageItem.js";
export { default as encryptAESSecretStorageItem } from "matrix-js-sdk/lib/utils/encryptAESSecretStorageItem.js";
