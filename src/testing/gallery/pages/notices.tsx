/*
 * Shows notices, toasts, a card with a form, a status page and an empty state on one gallery page.
 * Page only supplies the toast host, and Contents is a component of its own below it, because it
 * asks for the toast function while it is drawn. Two buttons and the action of the empty state
 * raise toasts through that one function. A submit of the card is counted in the output beside the
 * toast buttons.
 */
import { useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { EmptyState } from "../../../common/controls/notices/empty-state.tsx";
import { NoticeLine, NoticeStrip } from "../../../common/controls/notices/notice-strip.tsx";
import { PageCard, StatusPage } from "../../../common/controls/notices/page-card.tsx";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { Stand } from "../stand.tsx";
import styles from "./notices.module.css";

export function Page() {
  return (
    <ToastHost>
      <Contents />
    </ToastHost>
  );
}

function Contents() {
  const toast = useToast();
  // Goes up by one from the value of the latest draw, so the output reads 0, then 1 after the
  // first submit.
  const [submits, setSubmits] = useState(0);
  // The field shows only what it gets as `value`, so the typed text has to be kept here. A submit
  // neither reads nor clears it.
  const [key, setKey] = useState("");
  return (
    <>
      <NoticeStrip>
        <NoticeLine
          icon="Warning"
          tone="Warning"
          actions={
            <Button kind="Secondary" type="button">
              Verify
            </Button>
          }
        >
          This device is not verified yet. Others see a warning beside your messages.
        </NoticeLine>
        <NoticeLine icon="ShieldCheck" tone="Accent">
          Your messages' keys are being stored.
        </NoticeLine>
      </NoticeStrip>
      <Stand title="Toasts">
        <Button
          kind="Secondary"
          type="button"
          onClick={() =>
            toast({
              kind: "Failure",
              text: "The room could not be marked as read: the homeserver has not answered in time. Try again later.",
            })
          }
        >
          Failure
        </Button>
        <Button kind="Secondary" type="button" onClick={() => toast({ kind: "Result", text: "Copied." })}>
          Result
        </Button>
        <output aria-label="Submits">{submits}</output>
      </Stand>
      <div className={styles.page}>
        <PageCard title="Welcome back" lead="Sign in to your homeserver" onSubmit={() => setSubmits(submits + 1)}>
          <TextField kind="Text" label="Recovery key" value={key} onChange={setKey} />
        </PageCard>
      </div>
      <div className={styles.short}>
        <StatusPage status="Talvero is closing…" />
      </div>
      <EmptyState
        icon="Users"
        text="No one is around to play with."
        action={{ label: "Add Friend", run: () => toast({ kind: "Result", text: "Added." }) }}
      />
    </>
  );
}
