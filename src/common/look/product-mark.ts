const MARKUP =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 128 128">' +
  '<g fill="#1C8A9B"><rect x="8" y="8" width="112" height="98" rx="22"/><path d="M16 92 8 122l38-18z"/></g>' +
  '<path fill="none" stroke="#fff" stroke-width="14" stroke-linecap="round" stroke-linejoin="round" d="M34 36h60M64 36v42"/>' +
  "</svg>";

/** The product's mark as a picture's address. */
export const markUrl = `data:image/svg+xml,${encodeURIComponent(MARKUP)}`;
