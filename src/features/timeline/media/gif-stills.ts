/** Browsers show a picture of a GIF for so long when it asks for less than they take. */
const SHORTEST_MS = 11;
const USUAL_MS = 100;

/**
 * The picture that a GIF has come to after moving for so long; to be closed by whoever gets it. A canvas takes only the
 * first one from an element that shows the GIF, so they are counted anew. Fails for what is no GIF.
 */
export async function gifPictureAt(gif: Blob, movedMs: number): Promise<VideoFrame> {
  const decoder = new ImageDecoder({ data: await gif.arrayBuffer(), type: "image/gif" });
  try {
    const frameIndex = movedMs > 0 ? await indexAt(decoder, movedMs) : 0;
    return (await decoder.decode({ frameIndex })).image;
  } finally {
    decoder.close();
  }
}

async function indexAt(decoder: ImageDecoder, movedMs: number): Promise<number> {
  await Promise.all([decoder.completed, decoder.tracks.ready]);
  const { frameCount = 1, repetitionCount = 0 } = decoder.tracks.selectedTrack ?? {};
  const ends: number[] = [];
  for (let frameIndex = 0; frameIndex < frameCount; frameIndex += 1) {
    const { image } = await decoder.decode({ frameIndex });
    const lastsMs = (image.duration ?? 0) / 1000;
    ends.push((ends.at(-1) ?? 0) + (lastsMs < SHORTEST_MS ? USUAL_MS : lastsMs));
    image.close();
  }
  const length = ends.at(-1) ?? 0;
  if (movedMs >= length * (repetitionCount + 1)) return frameCount - 1;
  return ends.findIndex((end) => end > movedMs % length);
}
