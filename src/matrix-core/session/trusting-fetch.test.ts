/*
 * Starts HTTPS servers on this machine and looks for a homeserver at each, with a file of its own
 * as the system's list of authorities. The first certificate is vouched for by an authority in
 * that file, the second only by itself. The second is refused until the file names it and the
 * clock has moved on far enough for the list to be read again.
 */
import { createPrivateKey } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findHomeserver } from "../account/discovery.ts";

/** "Voss Home CA", good from 2020 to 2120. */
const AUTHORITY =
  "MIIBYzCCAQqgAwIBAgIUNr48m6WYjhwYYS3JiqlfTDLpf0gwCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMVm9zcyBIb21lIENBMCAXDTIwMDEwMT" +
  "AwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAXMRUwEwYDVQQDDAxWb3NzIEhvbWUgQ0EwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAARlFtR4noUo" +
  "kd0qYWeTGuam7R+SlDiCA6RxCkvg0o0lxM1L8kq8SgKcFKmmPBKHsq+W+qT4A98PVP+xFIJX44z1ozIwMDAPBgNVHRMBAf8EBTADAQH/MB0GA1" +
  "UdDgQWBBQUXK1qxMtwGzXoXl6K0hN73KRXjDAKBggqhkjOPQQDAgNHADBEAh9n1FebzwOozsv9N6BXOfAla/qg8UqUGDI5LtPeah7mAiEAvM1i" +
  "bTIjyIKBaZvdw6vDvEaMWhPVt/ZZaSqAxE+f0yM=";
/** What that gave a server on this machine. */
const VOUCHED =
  "MIIBhTCCASqgAwIBAgIUHFynnvWqXdnPTFVgBUGsyvweuTkwCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMVm9zcyBIb21lIENBMCAXDTIwMDEwMT" +
  "AwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAWMRQwEgYDVQQDDAttYXRyaXguaG9tZTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABPcZ//8cLfJP" +
  "e6kdhsDi1l8tRACerDXaGMinCE7kyTrC755fFHz8FiWP67BEzkvYWlfb5XBfa9saULrmaCgmMH+jUzBRMA8GA1UdEQQIMAaHBH8AAAEwHQYDVR" +
  "0OBBYEFH+mndXEc18ErwCQ7AWW+H5gWocKMB8GA1UdIwQYMBaAFBRcrWrEy3AbNeheXorSE3vcpFeMMAoGCCqGSM49BAMCA0kAMEYCIQCUMT05" +
  "gyuvMqHmT8o3zL/aPj7NEWJf/lCvqJBPtY1CNAIhAMLgQne1c0iqHRy/+OhtaGEZE0fvwBT/l/k7Ebo3epZe";
/** What "Nobody's box" gave itself. */
const OWN =
  "MIIBdDCCARugAwIBAgIUFkOzMXaGUiaQpQbKNHKoJPeXcj0wCgYIKoZIzj0EAwIwFzEVMBMGA1UEAwwMTm9ib2R5J3MgYm94MCAXDTIwMDEwMT" +
  "AwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAXMRUwEwYDVQQDDAxOb2JvZHkncyBib3gwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAAT3Gf//HC3y" +
  "T3upHYbA4tZfLUQAnqw12hjIpwhO5Mk6wu+eXxR8/BYlj+uwRM5L2FpX2+VwX2vbGlC65mgoJjB/o0MwQTAPBgNVHRMBAf8EBTADAQH/MA8GA1" +
  "UdEQQIMAaHBH8AAAEwHQYDVR0OBBYEFH+mndXEc18ErwCQ7AWW+H5gWocKMAoGCCqGSM49BAMCA0cAMEQCIDM4n0YqOsBkeeG+KnADRYIn7FR5" +
  "bzMxx5WrypS1mbZ+AiAln7b3wrT3+uHzAJ1Su6v90K/5gIQPwWHgCSmfzo82tw==";
/** The servers' key, which opens nothing else. */
const KEY =
  "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgtyMSCGlz1cS1GkagQZi24KuzQJXKOikQEKe+LZ3HJmyhRANCAAT3Gf//HC3yT3" +
  "upHYbA4tZfLUQAnqw12hjIpwhO5Mk6wu+eXxR8/BYlj+uwRM5L2FpX2+VwX2vbGlC65mgoJjB/";

/**
 * PEM wants its base64 in lines of 64 characters; "$&" puts each matched run back with a line
 * break after it.
 */
const pem = (certificate: string): string =>
  `-----BEGIN CERTIFICATE-----\n${certificate.replace(/.{64}/g, "$&\n")}\n-----END CERTIFICATE-----\n`;

/**
 * Gives the address of a new server that shows this certificate and answers each path with the
 * same list of versions. Both certificates belong to the one key. Port 0 lets the system pick a
 * free port, so the address is known only once the server listens.
 */
async function homeserverWith(certificate: string): Promise<string> {
  const key = createPrivateKey({ key: Buffer.from(KEY, "base64"), format: "der", type: "pkcs8" });
  const options = { key: key.export({ format: "pem", type: "pkcs8" }), cert: pem(certificate) };
  const server = createServer(options, (_, answer) => void answer.end('{"versions":["v1.11"]}'));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // Connections that are kept alive would hold the server open after close.
    server.closeAllConnections();
    server.close();
  });
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("trusts the authorities that the system trusts, and names a certificate that nobody vouches for", async () => {
  const folder = mkdtempSync(join(tmpdir(), "talvero-authority-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  onTestFinished(() => void vi.restoreAllMocks());
  // The process that lists the system's authorities inherits this environment, so the variable and
  // the file must be there before the first request fails.
  process.env.SSL_CERT_FILE = join(folder, "authorities.pem");
  writeFileSync(process.env.SSL_CERT_FILE, pem(AUTHORITY));
  const vouched = await homeserverWith(VOUCHED);
  // The first try fails, as the authority is not among the bundled ones; the list is then read and
  // the request sent again.
  expect(await findHomeserver(vouched)).toBe(vouched);
  const own = await homeserverWith(OWN);
  await expect(findHomeserver(own)).rejects.toMatchObject({
    kind: "Certificate",
    message: `The certificate of ${own.slice(8)} comes from "Nobody's box", which this system doesn't trust.`,
  });
  // Whoever reads that adds it to the system's, and tries again.
  writeFileSync(process.env.SSL_CERT_FILE, pem(OWN));
  // The list is read again only when more than 5,000 ms have passed since the last reading. Ten
  // seconds ahead is past that, without a real wait.
  const later = performance.now() + 10_000;
  vi.spyOn(performance, "now").mockReturnValue(later);
  expect(await findHomeserver(own)).toBe(own);
});
