import { addressOf, serveGallery } from "./server.ts";

const server = await serveGallery({ port: Number(process.argv[2] ?? 5180), live: true, cache: "live" });
console.log(addressOf(server));
