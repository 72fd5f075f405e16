import type { GifKey } from "../gifs/gif-key.ts";
import type { AppParts } from "./app-operations.ts";

/** What the app hands to the session of whoever signs in. */
export interface AppServices extends AppParts {
  readonly gifKey: GifKey;
}
