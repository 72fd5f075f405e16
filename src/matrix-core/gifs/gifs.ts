/*
 * Joins the GIF service's requests with a list of favourites kept in the session's own storage.
 * Requests go straight to the service, while the favourites are read from storage at each call and
 * never ask it.
 */
import type { Gif, GifCategory, GifPage } from "../../shared/core-port/gifs.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { GifService } from "./gif-service.ts";

const FAVOURITES = "gifs/favourites";

/** Looking for GIFs, and those that the reader keeps. */
export function gifOperations({ own }: SessionContext, service: GifService) {
  const favourites = (): readonly Gif[] => keptValue(own, FAVOURITES) ?? [];
  return {
    gifCategories: (region: string): Promise<readonly GifCategory[]> => service.categories(region),
    gifTrending: (page: number, region: string): Promise<GifPage> => service.trending(page, region),
    gifSearch: (words: string, page: number, region: string): Promise<GifPage> => service.search(words, page, region),
    gifPreview: (url: string): Promise<Uint8Array> => service.bytes(url),
    klipyGifBytes: (url: string): Promise<Uint8Array> => service.bytes(url),
    /** The one kept last comes first. */
    gifFavourites: async (): Promise<readonly Gif[]> => favourites(),
    async setGifFavourite(gif: Gif, on: boolean): Promise<void> {
      // Taking the GIF out first, by its slug, keeps it from standing there twice and moves one
      // kept again to the front: with [a, b], keeping b gives [b, a]. Removing one that isn't
      // there leaves the list as it was.
      const others = favourites().filter(({ slug }) => slug !== gif.slug);
      keepValue(own, FAVOURITES, on ? [gif, ...others] : others);
    },
  };
}
