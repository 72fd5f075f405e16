import type { AvatarPictures } from "../../common/controls/people/avatar-content.ts";
import type { ReadableStore } from "../../common/core/readable-store.ts";

const drawn = (content: string): string =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="80" height="80" viewBox="0 0 80 80">${content}</svg>`,
  )}`;

/** Pictures for faces: one that fills its square, and a logo with clear corners. */
export const LANDSCAPE = drawn(
  '<rect width="80" height="80" fill="#7cc4e8"/><circle cx="58" cy="20" r="9" fill="#ffe08a"/>' +
    '<path d="M0 62L26 30L44 52L58 38L80 60V80H0z" fill="#4c7a5a"/>',
);
export const LOGO = drawn('<path d="M40 8L72 70H8z" fill="#e0567a"/><circle cx="40" cy="50" r="10" fill="#fff"/>');

const stores = new Map<string, ReadableStore<string | undefined>>();

/** Gives every picture's address itself as the picture. */
export const GALLERY_PICTURES: AvatarPictures = {
  picture: (url) => {
    const store = stores.get(url) ?? { subscribe: () => () => {}, snapshot: () => url };
    stores.set(url, store);
    return store;
  },
  atHand: (url) => url,
};
