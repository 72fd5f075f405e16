/*
 * Serves the gallery on the port given as first argument, else on 5180, and prints the address.
 */
import { serveGallery } from "./server.ts";

console.log(await serveGallery(Number(process.argv[2] ?? 5180)));
