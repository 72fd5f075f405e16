/*
 * Lays out avatars, names, status dots and room pictures in fixed variations, then adds two stands
 * that react. One asks a small stand-alone card source for the chosen person's card, with answers
 * that differ in delay or fail. The other feeds a typed address to an avatar face as its picture.
 */
import { useState } from "react";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { AvatarFace } from "../../../common/controls/people/avatar-face.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { PersonName } from "../../../common/controls/people/person-name.tsx";
import { RoomPicture } from "../../../common/controls/people/room-picture.tsx";
import { StatusDot } from "../../../common/controls/people/status-dot.tsx";
import { usePersonCard } from "../../../common/controls/people/use-person-card.ts";
import type { Core } from "../../../common/core/core.ts";
import { LANDSCAPE, LOGO } from "../pictures.ts";
import { Stand } from "../stand.tsx";

/**
 * These double as React keys, so each index may stand here only once.
 */
const PALETTE = [0, 1, 2, 3, 4, 5, 6, 7] as const;
const PRESENCES = ["Online", "Idle", "DoNotDisturb", "Offline"] as const;
/**
 * Rooms take the first one, two or three of these. Only the second has a picture, so a room of one
 * shows initials alone, and larger rooms mix both sorts.
 */
const MEMBERS = [
  { avatarIndex: 2, initials: "AL" },
  { avatarIndex: 5, initials: "GH", avatarUrl: LANDSCAPE },
  { avatarIndex: 6, initials: "KJ" },
];

/** Ada's card takes its time, and Katherine's never comes. */
const CARDS: Pick<Core, "personCard"> = {
  // The delays make answers overtake one another: choose "ada" and then at once "grace", and the
  // second card is ready after 50 ms while the first still needs most of its 400. The display name
  // is the id in capitals, "GRACE" for "grace", so the output tells whose card is shown.
  personCard: async (userId) => {
    // Inside an async function this rejects the promise instead of throwing at the caller, and it
    // does so before any delay.
    if (userId === "katherine") throw new Error("no card");
    await new Promise((resolve) => setTimeout(resolve, userId === "ada" ? 400 : 50));
    return {
      userId,
      displayName: userId.toUpperCase(),
      avatarIndex: 0,
      initials: "",
      verification: "NotVerified",
      isReader: false,
    };
  },
};

/**
 * Prints "none" as long as the hook has no card to give. CARDS is a constant of the module, so the
 * hook gets the same source on every draw and only the id changes.
 */
function CardOf({ userId }: { readonly userId: string }) {
  return <output aria-label="Card">{usePersonCard(CARDS, userId)?.displayName ?? "none"}</output>;
}

/**
 * The Sizes stand passes the values through a Set, since names that share a size would otherwise
 * give two avatars the same key. Shapes crosses three shapes with no picture, a landscape and a
 * logo, nine avatars before the mark. The rooms cross four sizes with three counts, and of those
 * twelve only the room of two at size 32 has a status dot.
 */
export function Page() {
  const [person, setPerson] = useState("grace");
  // An empty address is turned into undefined further down, so the face is told that there is no
  // picture instead of being given an empty address. Each keystroke passes on a new address, so
  // the face also meets half-typed ones.
  const [address, setAddress] = useState("");
  return (
    <>
      <Stand title="Palette">
        {PALETTE.map((index) => (
          <Avatar key={index} content={{ paletteIndex: index, initials: "AL" }} size={40} shape="Circle" />
        ))}
      </Stand>
      <Stand title="Names">
        {PALETTE.map((index) => (
          <PersonName key={index} name="Ada Lovelace" paletteIndex={index} colouring="Palette" />
        ))}
        <PersonName name="Grace Hopper" paletteIndex={3} colouring="Heading" />
      </Stand>
      <Stand title="Sizes">
        {[...new Set(Object.values(AVATAR_SIZES))].map((size) => (
          <Avatar key={size} content={{ paletteIndex: 4, initials: "Wg" }} size={size} shape="Circle" />
        ))}
      </Stand>
      <Stand title="Shapes, pictures, the mark">
        {(["Circle", "RoundedSquare", "Rail"] as const).flatMap((shape) =>
          [undefined, LANDSCAPE, LOGO].map((pictureUrl) => (
            <Avatar
              key={`${shape} ${pictureUrl}`}
              content={{ paletteIndex: 1, initials: "T", pictureUrl }}
              size={48}
              shape={shape}
            />
          )),
        )}
        <Avatar content={{ paletteIndex: 0, initials: "", mark: true }} size={48} shape="Circle" />
      </Stand>
      <Stand title="Status dots">
        {PRESENCES.map((presence) => (
          <StatusDot key={presence} presence={presence} size="Large" />
        ))}
        {PRESENCES.map((presence) => (
          <Avatar
            key={presence}
            content={{ paletteIndex: 3, initials: "AL", pictureUrl: LANDSCAPE }}
            size={32}
            shape="Circle"
            statusDot={{ presence, size: "Small" }}
          />
        ))}
        <Avatar
          content={{ paletteIndex: 3, initials: "AL" }}
          size={80}
          shape="Circle"
          statusDot={{ presence: "Idle", size: "Medium" }}
        />
        <Avatar
          content={{ paletteIndex: 3, initials: "AL", pictureUrl: LANDSCAPE }}
          size={120}
          shape="Circle"
          statusDot={{ presence: "DoNotDisturb", size: "Large" }}
        />
      </Stand>
      <Stand title="Rooms of one, two and three">
        {[20, 32, 40, 80].flatMap((size) =>
          [1, 2, 3].map((count) => (
            <RoomPicture
              key={`${size} ${count}`}
              room={{ avatarIndex: 7, initials: "R", faces: MEMBERS.slice(0, count) }}
              size={size}
              statusDot={count === 2 && size === 32 ? { presence: "Online", size: "Small" } : undefined}
            />
          )),
        )}
      </Stand>
      <Stand title="A person's card">
        {["ada", "grace", "katherine"].map((userId) => (
          <button key={userId} type="button" onClick={() => setPerson(userId)}>
            {userId}
          </button>
        ))}
        <CardOf userId={person} />
      </Stand>
      <Stand title="A picture that changes">
        <input aria-label="Picture" value={address} onChange={(event) => setAddress(event.target.value)} />
        <div data-testid="changing">
          <AvatarFace
            content={{ paletteIndex: 2, initials: "GH", pictureUrl: address || undefined }}
            size={80}
            shape="Circle"
          />
        </div>
      </Stand>
    </>
  );
}
