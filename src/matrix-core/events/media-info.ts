import type { MediaInfo } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import { givenName } from "../text/given-name.ts";

const KINDS: ReadonlyMap<unknown, MediaInfo["kind"]> = new Map([
  ["m.image", "Image"],
  ["m.video", "Video"],
  ["m.audio", "Audio"],
  ["m.file", "File"],
]);

/** What goes by no name of its own is called so in lists, alerts and by screen readers. */
const NAMELESS: Readonly<Partial<Record<MediaInfo["kind"], string>>> = { Image: "Picture", Sticker: "Sticker" };

/** Nothing that people send plays for longer. */
const LONGEST_MS = 100 * 3_600_000;

/** What a message carries beside its text. */
export function mediaOf(type: string, content: Content): MediaInfo | undefined {
  const kind = type === "m.sticker" ? "Sticker" : KINDS.get(content.msgtype);
  if (kind === undefined) return undefined;
  const info = record(content.info) ?? {};
  const isVoice = kind === "Audio" && record(content["org.matrix.msc3245.voice"]) !== undefined;
  const waveform = record(content["org.matrix.msc1767.audio"])?.waveform;
  return present({
    kind,
    filename: givenName(content.filename) ?? givenName(content.body) ?? NAMELESS[kind] ?? "file",
    mimetype: text(info.mimetype),
    size: sizeOf(info.size),
    width: positive(info.w),
    height: positive(info.h),
    durationMs: positive(info.duration, LONGEST_MS),
    isVoice: isVoice || undefined,
    waveform:
      isVoice && Array.isArray(waveform) ? waveform.slice(0, 1024).flatMap((one) => number(one) ?? []) : undefined,
  });
}

/** The text that goes with a file. A body that only repeats the file's name is none. */
export function captionOf(content: Content): string {
  const body = text(content.body) ?? "";
  return content.filename === undefined || content.filename === body ? "" : body;
}

/** An empty file has a size too. */
function sizeOf(value: unknown): number | undefined {
  const known = number(value);
  return known !== undefined && known >= 0 && known <= Number.MAX_SAFE_INTEGER ? known : undefined;
}

/** The number unless it is more than anything has. */
function positive(value: unknown, most = Number.MAX_SAFE_INTEGER): number | undefined {
  const known = number(value);
  return known !== undefined && known > 0 && known <= most ? known : undefined;
}
