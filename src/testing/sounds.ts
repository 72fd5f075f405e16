const SAMPLES_PER_SECOND = 8000;

/** A silent sound file of that length. A film's element plays it too. */
export function silence(seconds: number): Uint8Array {
  const length = Math.round(seconds * SAMPLES_PER_SECOND);
  const file = Buffer.alloc(44 + length, 128);
  file.write("RIFF", 0);
  file.writeUInt32LE(36 + length, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(SAMPLES_PER_SECOND, 24);
  file.writeUInt32LE(SAMPLES_PER_SECOND, 28);
  file.writeUInt16LE(1, 32);
  file.writeUInt16LE(8, 34);
  file.write("data", 36);
  file.writeUInt32LE(length, 40);
  return new Uint8Array(file);
}
