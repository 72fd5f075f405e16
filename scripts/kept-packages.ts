/** Packages that stay beside the bundles: they carry binaries or find files of their own by path. */
export const KEPT_PACKAGES = ["@matrix-org/matrix-sdk-crypto-wasm", "@napi-rs/keyring", "sharp"];
