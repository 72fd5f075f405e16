/*
 * Draws message texts, reply quotes, reader faces and a failing row on one gallery page, from
 * fixed samples. Each entry of MESSAGES holds fields laid over what messageItem builds, and its
 * key serves as item id, stand title and test id alike. The message texts share one spoiler state,
 * and the copy and jump callbacks write into one `told` text, which the output at the end shows.
 * The failing row has its own switch, which goes both to the boundary and to the row inside it.
 */
import { useState } from "react";
import { MessageBoundary } from "../../../common/controls/messages/message-boundary.tsx";
import { MessageText } from "../../../common/controls/messages/message-text.tsx";
import { ReaderFaces } from "../../../common/controls/messages/reader-faces.tsx";
import { ReplyQuote } from "../../../common/controls/messages/reply-quote.tsx";
import { useSpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import type { MessageItem, Reply } from "../../../shared/core-port/messages.ts";
import { messageItem, textBlock, textRun } from "../../messages.ts";
import { LANDSCAPE } from "../pictures.ts";
import { Stand } from "../stand.tsx";

/**
 * One short block with a doc comment, keywords, strings, a number, null and a trailing comment. It
 * must hold no backtick and no placeholder, which would end or change the template literal round
 * it.
 */
const CODE = `/** Greets somebody. */
export async function greet(name: string): Promise<void> {
  const words = ["Hello", name, 42, null];
  console.log(words.join(" ")); // with blanks between
}`;

/**
 * An entry states only what sets its case apart, since Page spreads it after `itemId`. The order
 * here is the order on the page, as long as no key is a whole number, which Object.entries would
 * put first. Page compares the key "emote" by its text to draw that message faded, so a new name
 * for it needs a change there too. The nested list items have the ordinals 9 and 10, so markers of
 * one and of two digits stand under each other.
 */
const MESSAGES: Readonly<Record<string, Partial<MessageItem>>> = {
  plain: { body: "Shall we meet at the harbour? 🚤 The boat leaves at 9.\nBring a jacket." },
  styles: {
    rich: [
      textBlock([
        textRun("bold", { bold: true }),
        ", ",
        textRun("italic", { italic: true }),
        ", ",
        textRun("underlined", { underline: true }),
        ", ",
        textRun("struck", { strike: true }),
        ", ",
        textRun("all four", { bold: true, italic: true, underline: true, strike: true }),
        ", ",
        textRun("npm run build", { code: true }),
        ", ",
        textRun("@Grace", { mention: "@grace:example.org" }),
        ", ",
        textRun("@room", { roomMention: true }),
        ", ",
        textRun("/remind", { command: true }),
        " and ",
        textRun("a link", { link: "https://example.org/harbour" }),
        ".",
      ]),
    ],
  },
  spoilers: {
    rich: [
      textBlock([
        "It was ",
        textRun("the butler 🔪 with ", { spoiler: true }),
        textRun("code 🔑", { spoiler: true, code: true }),
        " and ",
        textRun("a link that is long enough to go on over the end of the line and come back on the next one", {
          spoiler: true,
          link: "https://example.org",
        }),
        ".",
      ]),
    ],
  },
  blocks: {
    isEdited: true,
    rich: [
      textBlock(["Things to bring"], { kind: "Heading" }),
      textBlock(["a jacket"], { kind: "ListItem", depth: 1 }),
      textBlock(
        ["something to eat that takes so many words to tell that it does not fit on a single line of this width"],
        {
          kind: "ListItem",
          depth: 1,
        },
      ),
      textBlock(["bread"], { kind: "ListItem", depth: 2, ordinal: 9 }),
      textBlock(["cheese"], { kind: "ListItem", depth: 2, ordinal: 10 }),
      textBlock(["Who said that it rains?"], { quoteDepth: 1 }),
      textBlock(["The forecast."], { quoteDepth: 2 }),
      textBlock(["Oh."], { quoteDepth: 1 }),
      textBlock(["See you there."]),
    ],
  },
  code: { isEdited: true, rich: [textBlock([CODE], { kind: "Code", language: "TS" })] },
  jumbo: { body: "🚤 🌊☀️" },
  jumboEdited: { body: "🚤", isEdited: true },
  emote: { body: "waves from the pier", isEmote: true },
  deleted: { kind: "Redacted" },
  other: { kind: "Other", body: "sent an event that is not known here" },
  mention: { rich: [textBlock([textRun("@דנה", { mention: "@dana:example.org" }), " can you come?"])] },
  rightToLeft: { body: "שלום, נפגשים בנמל?\nYes, at 9." },
};

/**
 * Page picks a case by position: index 1, the reply with a picture, gets no onJump, so a reply put
 * in before it would hand that case to another. That reply has an empty first line and names its
 * media instead. The last two carry no sender, only their kind and an empty line.
 */
const REPLIES: readonly Reply[] = [
  {
    kind: "Ready",
    senderName: "Grace Hopper",
    senderAvatarIndex: 4,
    senderInitials: "GH",
    firstLine: [
      textRun("The boat leaves at 9 and "),
      textRun("nobody", { spoiler: true }),
      textRun(" waits, so be there in time with all your things, your jacket, your shoes and your brother 🚤"),
    ],
  },
  {
    kind: "Ready",
    senderName: "Ada",
    senderAvatarIndex: 1,
    senderInitials: "A",
    senderAvatarUrl: LANDSCAPE,
    firstLine: [],
    media: { kind: "Image", filename: "harbour.png" },
  },
  { kind: "Loading", firstLine: [] },
  { kind: "Unavailable", firstLine: [] },
];

const READERS = ["Ada", "Grace", "Katherine", "Radia", "Barbara"].map((displayName, avatarIndex) => ({
  userId: `@${displayName.toLowerCase()}:example.org`,
  displayName,
  avatarIndex,
  initials: displayName.slice(0, 1),
}));

/**
 * Throws while React draws it, because an error boundary does not catch what an event handler
 * throws.
 */
function Faulty({ works }: { readonly works: boolean }) {
  if (!works) throw new Error("this row can't be drawn");
  return <p>Drawn after all</p>;
}

export function Page() {
  // False at first, so the row fails on the first draw. Only the Mend button sets it, and nothing
  // sets it back while the page stays mounted.
  const [works, setWorks] = useState(false);
  const reveals = useSpoilerReveals(false);
  // Each report replaces the one before: a jump from the first reply leaves "jump 0", whatever
  // stood there.
  const [told, setTold] = useState("");
  return (
    <>
      {Object.entries(MESSAGES).map(([name, fields]) => (
        <Stand key={name} title={name} stacked width={560}>
          <div data-testid={name}>
            <MessageText
              item={messageItem({ itemId: name, ...fields })}
              reveals={reveals}
              faded={name === "emote"}
              onCopyCode={setTold}
            />
          </div>
        </Stand>
      ))}
      <Stand title="Replies" stacked width={560}>
        {REPLIES.map((reply, index) => (
          <ReplyQuote
            key={index}
            reply={reply}
            colouring="Palette"
            onJump={index === 1 ? undefined : () => setTold(`jump ${index}`)}
          />
        ))}
      </Stand>
      <Stand title="Readers">
        <ReaderFaces faces={READERS.slice(0, 3)} />
        <ReaderFaces faces={READERS} />
      </Stand>
      <Stand title="A row that fails" stacked>
        <MessageBoundary content={works}>
          <Faulty works={works} />
        </MessageBoundary>
        <button type="button" onClick={() => setWorks(true)}>
          Mend
        </button>
      </Stand>
      <output aria-label="Told">{told}</output>
    </>
  );
}
