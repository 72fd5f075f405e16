/** Makes addresses under which the page shows bytes that it holds, until each is revoked. */
export interface ObjectUrls {
  create(bytes: Blob): string;
  revoke(url: string): void;
}

export const PAGE_OBJECT_URLS: ObjectUrls = {
  create: (bytes) => URL.createObjectURL(bytes),
  revoke: (url) => URL.revokeObjectURL(url),
};
