import type { MouseEvent, ReactNode } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { contextMenuOf } from "../../../common/controls/menus/context-menu.ts";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import styles from "./sender-button.module.css";

type Sender = Pick<MessageItem, "senderId" | "senderName" | "senderAvatarIndex" | "senderInitials" | "senderAvatarUrl">;

/** Whoever sent a message, as a person; nobody for a row without a sender. */
function senderFace(item: Sender): PersonFace | undefined {
  if (item.senderId === undefined) return undefined;
  return {
    userId: item.senderId,
    displayName: item.senderName,
    avatarIndex: item.senderAvatarIndex ?? 0,
    initials: item.senderInitials ?? "",
    ...(item.senderAvatarUrl !== undefined && { avatarUrl: item.senderAvatarUrl }),
  };
}

interface SenderButtonProps {
  readonly item: Sender;
  readonly senders: SenderActions;
  /** The name stands for the person in the Tab order and for assistive technology; the avatar only for the pointer. */
  readonly kind: "Avatar" | "Name";
  readonly children: ReactNode;
}

/** Opens the card or menu of whoever sent a message. */
export function SenderButton({ item, senders, kind, children }: SenderButtonProps) {
  const face = senderFace(item);
  if (!face) return children;
  const openMenu = contextMenuOf((point, target) => senders.openMenu(face, point, target));
  const isAvatar = kind === "Avatar";
  return (
    <button
      type="button"
      aria-label={isAvatar ? undefined : face.displayName}
      aria-hidden={isAvatar || undefined}
      tabIndex={isAvatar ? -1 : undefined}
      className={classNames(styles.sender, isAvatar ? styles.avatar : styles.name, ring.ring)}
      onClick={({ currentTarget }) => senders.openCard(face, currentTarget.getBoundingClientRect())}
      onContextMenu={(event: MouseEvent) => {
        // The row has a menu too.
        event.stopPropagation();
        openMenu?.(event);
      }}
    >
      {children}
    </button>
  );
}
