/*
 * Asks for a path to save to or open, through the desktop portal if the bus offers it and
 * otherwise through zenity or kdialog. The portal answers by a signal that follows the method
 * call, while the programs answer by their output and exit code. Both ways end in the same result:
 * a path, or undefined when the reader chose nothing.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import dbus, { type DBusInterface, type Message, type MessageBus } from "dbus-native";
import { Logger } from "../../shared/log.ts";
import type { ChosenPath, FileFilter } from "../interface.ts";
import { busInterface } from "./session-bus.ts";

const log = new Logger("desktop-shell/linux/file-dialogues");

const PORTAL = "org.freedesktop.portal.Desktop";
const PORTAL_PATH = "/org/freedesktop/portal/desktop";
const CHOOSER = "org.freedesktop.portal.FileChooser";
const REQUEST = "org.freedesktop.portal.Request";

interface FileQuestion {
  readonly kind: "Save" | "Open";
  /** The name or path that a save dialogue offers. */
  readonly offered?: string;
  readonly filters: readonly FileFilter[];
  /** The window over which the dialogue stays, by its handle. */
  readonly parent: string;
}

/** Asks the reader for a file's place by whatever dialogue this desktop has; fails when it has none. */
export async function askForFile(bus: MessageBus | undefined, question: FileQuestion): Promise<ChosenPath> {
  // Only a portal that can't be found leads on to the programs. Once it is found, a failing call
  // rejects the whole question.
  const portal = bus && (await busInterface(bus, PORTAL, PORTAL_PATH, CHOOSER).catch(() => undefined));
  if (bus !== undefined && portal !== undefined) return await askPortal(bus, portal, question);
  for (const [command, args] of [
    ["zenity", zenityArguments(question)],
    ["kdialog", kdialogArguments(question)],
  ] as const) {
    const answer = await askProgram(command, args);
    // A cancelled dialogue is an answer as well, with an undefined path, and ends the search;
    // otherwise the reader would be asked again by the next program.
    if (answer !== "Missing") return answer.path;
  }
  log.error("this desktop has no file dialogue: the desktop portal, zenity and kdialog are all missing");
  throw new Error("this desktop has no file dialogue; installing zenity brings one");
}

let nextRequest = 1;

async function askPortal(bus: MessageBus, portal: DBusInterface, question: FileQuestion): Promise<ChosenPath> {
  // The process id and the counter keep the tokens of simultaneous questions apart, and with them
  // the paths on which their answers arrive.
  const token = `talvero${process.pid}_${nextRequest++}`;
  // The portal derives the request's path from the caller's bus name, without its colon and with
  // underscores for dots: ":1.42" becomes "1_42".
  const sender = (bus.name ?? "").slice(1).replaceAll(".", "_");
  const request = `${PORTAL_PATH}/request/${sender}/${token}`;
  const filters = question.filters.map(({ name, extensions }) => [
    name,
    extensions.map((extension): [number, string] => [0, patternOf(extension)]),
  ]);
  const options = {
    handle_token: new dbus.Variant("s", token),
    ...(question.offered === undefined ? {} : { current_name: new dbus.Variant("s", question.offered) }),
    ...(filters.length === 0 ? {} : { filters: new dbus.Variant("a(sa(us))", filters) }),
  };
  // The path is known beforehand, so the watch and the listener are in place before the call. A
  // quick answer could otherwise pass unheard.
  const watch = await bus.watch(`type='signal',interface='${REQUEST}',member='Response',path='${request}'`);
  const { promise: answer, resolve } = Promise.withResolvers<string | undefined>();
  const hear = ({ path, member, body }: Message): void => {
    // The listener gets the connection's other messages too, including answers to other questions.
    if (path !== request || member !== "Response") return;
    const [code, results] = body as [number, { readonly uris?: readonly string[] }];
    resolve(code === 0 ? results.uris?.[0] : undefined);
  };
  bus.connection.on("message", hear);
  const [method, title] = question.kind === "Save" ? ["SaveFile", "Save"] : ["OpenFile", "Open"];
  try {
    await portal.$callMethod(method, [question.parent, title, options]);
    const uri = await answer;
    return uri === undefined ? undefined : fileURLToPath(uri);
  } finally {
    // Runs after a failed call as well, so no listener or watch stays behind on the shared
    // connection.
    bus.connection.removeListener("message", hear);
    await watch.remove();
  }
}

const zenityArguments = ({ kind, offered, filters }: FileQuestion): readonly string[] => [
  "--file-selection",
  `--title=${kind === "Save" ? "Save" : "Open"}`,
  ...(kind === "Save" ? ["--save", "--confirm-overwrite", `--filename=${offered ?? ""}`] : []),
  ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patternsOf(extensions)}`),
];

const kdialogArguments = ({ kind, offered, filters }: FileQuestion): readonly string[] => [
  kind === "Save" ? "--getsavefilename" : "--getopenfilename",
  offered === undefined ? "." : `./${offered}`,
  ...filters.map(({ name, extensions }) => `${name} (${patternsOf(extensions)})`),
];

/**
 * "json" becomes "*.json", while "*" stays as it is and matches every file.
 */
const patternOf = (extension: string): string => (extension === "*" ? extension : `*.${extension}`);
const patternsOf = (extensions: readonly string[]): string => extensions.map(patternOf).join(" ");

function askProgram(command: string, args: readonly string[]): Promise<"Missing" | { readonly path: ChosenPath }> {
  return new Promise((resolve, reject) => {
    // The programs start in this folder, so a bare offered name such as "a.json" is proposed
    // there.
    const downloads = join(homedir(), "Downloads");
    const cwd = existsSync(downloads) ? downloads : homedir();
    const child = spawn(command, args, { cwd, stdio: ["ignore", "pipe", "ignore"] });
    // A dialogue doesn't outlive the app that asks.
    const end = (): void => void child.kill();
    process.once("exit", end);
    let output = "";
    child.stdout.on("data", (text: Buffer) => {
      output += text.toString("utf8");
    });
    // A program that isn't installed is a normal result that lets the caller try the next one;
    // other failures to start reject.
    child.on("error", (error: NodeJS.ErrnoException) => (error.code === "ENOENT" ? resolve("Missing") : reject(error)));
    // "close" comes after the output has ended, so the path is complete here. Only the one newline
    // that the program adds is cut off, and a non-zero code or empty output counts as no choice.
    child.on("close", (code) => {
      process.off("exit", end);
      const path = output.replace(/\n$/, "");
      resolve({ path: code === 0 && path !== "" ? path : undefined });
    });
  });
}
