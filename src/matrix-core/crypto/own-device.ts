import type { SdkCrypto } from "../session/sdk-crypto.ts";

/**
 * Completes once the homeserver has this device's keys. Until then nobody can write to it: what others say meanwhile stays
 * locked here for good.
 */
export async function handInDevice(crypto: SdkCrypto): Promise<void> {
  const { olmMachine, outgoingRequestProcessor, outgoingRequestsManager } = crypto;
  const { KeysUploadRequest } = await import("@matrix-org/matrix-sdk-crypto-wasm");
  const left = async () =>
    (await olmMachine.outgoingRequests()).find(
      (request) => request instanceof KeysUploadRequest && JSON.parse(request.body).device_keys,
    );
  if (!(await left())) return;
  // They may be on their way already.
  await outgoingRequestsManager.doProcessOutgoingRequests();
  const failed = await left();
  // That keeps to itself why.
  if (failed) await outgoingRequestProcessor.makeOutgoingRequest(failed);
}

/** Signs this device with the identity that it holds. Homeservers drop a signature of a device that they don't know, and say "OK". */
export async function signDevice(crypto: SdkCrypto, deviceId: string): Promise<void> {
  await handInDevice(crypto);
  await crypto.crossSignDevice(deviceId);
}
