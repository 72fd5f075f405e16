import type { Errand } from "../session/errands.ts";
import type { Questions } from "../session/homeserver.ts";
import { pictureType } from "./fitted-picture.ts";
import { withoutPlace } from "./without-place.ts";

/** Uploads a picture for a person, room or space, and gives its address. A file that is no picture stays here. */
export async function uploadAvatar(homeserver: Questions, bytes: Uint8Array): Promise<string> {
  const mimeType = await pictureType(bytes);
  return homeserver.upload(withoutPlace(bytes), { mimeType });
}

/** A picture in an errand, which lies on the disk as text. */
export const pictureText = (bytes: Uint8Array): string => Buffer.from(bytes).toString("base64");

/** By their errands, the pictures that are up: what comes after an upload may have to be tried again. */
const uploads = new Map<string, string>();

/** Uploads an errand's picture, once, and gives its address. */
export async function uploadPicture({ id, homeserver }: Errand, picture: string): Promise<string> {
  const url = uploads.get(id) ?? (await uploadAvatar(homeserver, Buffer.from(picture, "base64")));
  uploads.set(id, url);
  return url;
}
