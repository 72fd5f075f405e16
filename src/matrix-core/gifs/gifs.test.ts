/*
 * Runs the GIF service's client against a small local HTTP server that plays the service and its
 * files. The server picks its answer by the start of the path, which is where the key stands, so a
 * different key is enough to get a refusal. One test follows a search through to the bytes of the
 * file to send, then tries what must fail.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test } from "vitest";
import { gifService, sentFileOf } from "./gif-service.ts";

let server: Server;
afterEach(() => server.close());

const file = (url: string, width: number) => ({ url, width, height: width, size: width * 10 });

test("asks the GIF service with the reader's key and takes files from nowhere else", async () => {
  const asked: string[] = [];
  server = createServer(({ url = "" }, answer) => {
    asked.push(url);
    if (url.startsWith("/wrong/")) return answer.writeHead(401).end();
    if (url.startsWith("/file")) return answer.end("GIF89a");
    // Worked out per request, because port 0 lets the system choose and the number is known only
    // once the server listens.
    const address = `http://${server.address() && `127.0.0.1:${(server.address() as AddressInfo).port}`}`;
    const gif = {
      slug: "cat-1",
      title: "Cat",
      file: { md: { gif: file(`${address}/file`, 300) }, xs: { gif: file(`${address}/small`, 90) } },
    };
    return answer.end(
      JSON.stringify({ result: true, data: { data: [gif, { slug: "empty", file: {} }], has_next: true } }),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const open = (key: string) => gifService(async () => key, new AbortController().signal, address);

  const { gifs, hasMore } = await open("key").search("a cat", 2, "DE");
  expect(asked).toEqual(["/key/gifs/search?page=2&per_page=24&q=a+cat&locale=de"]);
  // The entry without files is gone, and the preview is the "xs" file, 90 wide, though "md" comes
  // first.
  expect(gifs).toMatchObject([{ slug: "cat-1", title: "Cat", preview: { width: 90 } }]);
  expect(hasMore).toBe(true);
  const sent = gifs[0] && sentFileOf(gifs[0]);
  expect(Buffer.from(await open("key").bytes(sent?.url ?? "")).toString()).toBe("GIF89a");

  await expect(open("wrong").trending(1, "")).rejects.toMatchObject({ kind: "GifKeyRefused" });
  // "Failed" and not "Network" shows that the address was turned down before any request.
  await expect(open("key").bytes("http://127.0.0.1:1/secret")).rejects.toMatchObject({ kind: "Failed" });
  await expect(open("key").bytes("https://klipy.com.evil.example/x")).rejects.toMatchObject({ kind: "Failed" });
});
