import { MARK_PATH } from "../../shared/look/mark-path.ts";

const MARKUP =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 128 128">' +
  '<g fill="#1C8A9B"><rect x="8" y="8" width="112" height="98" rx="22"/><path d="M16 92 8 122l38-18z"/></g>' +
  `<path fill="#fff" d="${MARK_PATH}"/></svg>`;

/** The product's mark as a picture's address: its sign in white on a speech bubble. */
export const markUrl = `data:image/svg+xml,${encodeURIComponent(MARKUP)}`;
