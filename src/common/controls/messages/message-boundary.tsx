import { Component, type ReactNode } from "react";
import { Logger } from "../../../shared/log.ts";
import styles from "./message-text.module.css";

const logger = new Logger("common/controls/messages/message-boundary");

interface MessageBoundaryProps {
  /** Another value for other content, which is then tried afresh. */
  readonly content: unknown;
  readonly children?: ReactNode;
}

interface MessageBoundaryState {
  readonly content: unknown;
  readonly hasFailed: boolean;
}

/**
 * The error boundary round every message row: one that can't be drawn leaves a line in its place, and all others as they
 * are.
 */
export class MessageBoundary extends Component<MessageBoundaryProps, MessageBoundaryState> {
  override state: MessageBoundaryState = { content: this.props.content, hasFailed: false };

  static getDerivedStateFromError(): Partial<MessageBoundaryState> {
    return { hasFailed: true };
  }

  static getDerivedStateFromProps({ content }: MessageBoundaryProps, state: MessageBoundaryState) {
    return Object.is(content, state.content) ? null : { content, hasFailed: false };
  }

  override componentDidCatch(error: unknown): void {
    logger.error("a message could not be drawn", { error });
  }

  override render(): ReactNode {
    return this.state.hasFailed ? (
      <p className={styles.marked}>This message could not be shown.</p>
    ) : (
      this.props.children
    );
  }
}
