import type { Homeserver } from "../session/homeserver.ts";
import { pictureType } from "./fitted-picture.ts";
import { withoutPlace } from "./without-place.ts";

/** Uploads a picture for a person, room or space, and gives its address. A file that is no picture stays here. */
export async function uploadAvatar(homeserver: Homeserver, bytes: Uint8Array): Promise<string> {
  const mimeType = await pictureType(bytes);
  return homeserver.upload(withoutPlace(bytes), { mimeType });
}
