/*
 * Asks a web service for pages of GIFs and their categories, and fetches the files it names. A
 * listing is asked for with the reader's key in its address, then its loosely typed JSON is
 * narrowed item by item, so a malformed entry drops out without failing the page. Files come by
 * the addresses found there, which are checked again before each fetch. Both paths share one
 * request function that turns failures into errors whose messages leave the address out.
 */
import { CoreError } from "../../shared/core-error.ts";
import type { Gif, GifCategory, GifFile, GifPage } from "../../shared/core-port/gifs.ts";
import { present } from "../../shared/core-port/present.ts";
import { type Content, number, record, text } from "../matrix-event.ts";

/** Where the service answers, and where its files may lie. A GIF's address comes from outside, so others are refused. */
const SERVICE = "https://api.klipy.com/api/v1";
const FILE_HOSTS = /^https:\/\/(?:[\w-]+\.)*klipy\.com\//;

const GIFS_A_PAGE = 24;
const WAIT_MS = 15_000;
const LARGEST_BYTES = 32 * 1024 * 1024;
const SIZES = ["hd", "md", "sm", "xs"];
const FORMATS = ["gif", "webp", "mp4"];

/** Asks the GIF service. `readKey` gives the reader's own key; `address` is the service's, but in tests. */
export function gifService(readKey: () => Promise<string>, closing: AbortSignal, address = SERVICE) {
  // The second test counts only when another address was passed in, so with the default one the
  // host pattern alone decides.
  const isOfService = (url: string): boolean =>
    FILE_HOSTS.test(url) || (address !== SERVICE && url.startsWith(address));

  // Aborting `closing` or running out of time ends up as "Network", and so does a redirect, which
  // could otherwise lead from a permitted host to any other.
  const get = async (url: string): Promise<Response> => {
    let answer: Response;
    try {
      answer = await fetch(url, {
        signal: AbortSignal.any([closing, AbortSignal.timeout(WAIT_MS)]),
        redirect: "error",
      });
    } catch {
      // The failure's own words would name the address, and with it the key.
      throw new CoreError({ kind: "Network", message: "the GIF service could not be reached" });
    }
    if (answer.ok) return answer;
    const isRefused = answer.status === 401 || answer.status === 403;
    throw new CoreError(
      isRefused
        ? { kind: "GifKeyRefused", message: "the GIF service does not take the key" }
        : { kind: "Failed", message: `the GIF service answered with ${answer.status}` },
    );
  };

  // The key is read anew for each request, so a changed one counts at once, and a failing
  // `readKey` stops the call before anything is sent. Empty values are left out of the query: a
  // region of "" sends no locale.
  const ask = async (what: string, query: Readonly<Record<string, string>>): Promise<Content> => {
    const url = new URL(`${address}/${encodeURIComponent(await readKey())}/gifs/${what}`);
    for (const [name, value] of Object.entries(query)) if (value !== "") url.searchParams.set(name, value);
    return record(record(await (await get(url.href)).json())?.data) ?? {};
  };
  const page = async (what: string, number: number, query: Readonly<Record<string, string>>): Promise<GifPage> => {
    const answer = await ask(what, { page: `${number}`, per_page: `${GIFS_A_PAGE}`, ...query });
    return { gifs: listOf(answer.data).flatMap(gifOf), hasMore: answer.has_next === true };
  };

  return {
    async categories(region: string): Promise<readonly GifCategory[]> {
      return listOf((await ask("categories", { locale: region.toLowerCase() })).categories).flatMap((one) => {
        const name = text(one.category) ?? text(one.name);
        if (name === undefined) return [];
        return [present({ name, search: text(one.query) ?? name, previewUrl: text(one.preview_url) })];
      });
    },
    trending: (number: number, region: string) => page("trending", number, { locale: region.toLowerCase() }),
    search: (words: string, number: number, region: string) =>
      page("search", number, { q: words, locale: region.toLowerCase() }),

    // The address is checked before the fetch, as callers may pass any string.
    async bytes(url: string): Promise<Uint8Array> {
      if (!isOfService(url)) throw new CoreError({ kind: "Failed", message: "this is no file of the GIF service" });
      const answer = await get(url);
      const length = Number(answer.headers.get("content-length") ?? 0);
      // Refuses by the announced length, before the body is read into memory.
      if (length > LARGEST_BYTES) throw new CoreError({ kind: "Failed", message: "the GIF is too large" });
      return new Uint8Array(await answer.arrayBuffer());
    },
  };
}

export type GifService = ReturnType<typeof gifService>;

/**
 * Gives a list of one or none, so that `flatMap` drops a GIF without a slug or without a usable
 * file.
 */
function gifOf(one: Content): readonly Gif[] {
  const slug = text(one.slug);
  // The order of the files, largest size first and "gif" before "webp" within a size, is what the
  // choice of the preview and of the sent file relies on.
  const files = SIZES.flatMap((size) => FORMATS.flatMap((format) => fileOf(`${size}-${format}`, one, size, format)));
  if (slug === undefined || files.length === 0) return [];
  // The last match is the smallest picture: of "md-gif", "xs-gif" and "xs-mp4" it is "xs-gif".
  // Films are passed over.
  const preview = files.findLast(({ rendition }) => rendition.endsWith("-gif") || rendition.endsWith("-webp"));
  return [present({ slug, title: text(one.title) ?? "", files, preview })];
}

/**
 * A file needs only its address; measures that are missing become 0.
 */
function fileOf(rendition: string, gif: Content, size: string, format: string): readonly GifFile[] {
  const file = record(record(record(gif.file)?.[size])?.[format]);
  const url = text(file?.url);
  if (url === undefined) return [];
  const of = (name: string): number => number(file?.[name]) ?? 0;
  return [{ rendition, url, width: of("width"), height: of("height"), size: of("size") }];
}

function listOf(value: unknown): readonly Content[] {
  return Array.isArray(value) ? value.map((one) => record(one)).filter((one) => one !== undefined) : [];
}

/** The file that is sent of a GIF: a moving picture that others' clients show, not larger than it need be. */
export function sentFileOf({ files }: Gif): GifFile | undefined {
  const moving = files.filter(({ rendition }) => rendition.endsWith("-gif"));
  // Without a middle size the first one left is the largest there is. A GIF with no "gif" file
  // gives undefined.
  return moving.find(({ rendition }) => rendition.startsWith("md")) ?? moving[0];
}
