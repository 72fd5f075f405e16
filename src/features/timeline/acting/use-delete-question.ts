/*
 * Puts a confirming dialog with a preview of the message before a deletion, and passes the answer
 * on to the caller.
 */
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import type { PreviewOf } from "../../../common/controls/messages/message-preview.tsx";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RowActions } from "../row/use-row-actions.ts";

/** Deletes a message once the reader has confirmed it; gives their answer. */
export function useDeleteQuestion(
  { deleteMessage }: Pick<RowActions, "deleteMessage">,
  previewOf: PreviewOf,
): (item: MessageItem) => Promise<boolean> {
  const { confirm } = useDialogLayer();
  return async (item) => {
    const confirmed = await confirm({
      title: "Delete Message",
      text: "Are you sure you want to delete this message?",
      preview: previewOf(item, "Timeline"),
      confirmLabel: "Delete",
      danger: true,
    });
    // Reached after the dialog has been answered; a refusal leaves the message alone and gives
    // false. The answer tells what the reader chose, not whether the deletion went through.
    if (confirmed) deleteMessage(item.itemId);
    return confirmed;
  };
}
