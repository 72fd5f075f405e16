import type { Page } from "playwright-core";

/** One component that React drew, by the props that it was given. */
interface Drawing {
  readonly props: readonly string[];
  /** What it was about: the value of its `label`, or the name of its room or person. */
  readonly subject: string | undefined;
}

interface Fiber {
  readonly tag: number;
  readonly flags: number;
  readonly memoizedProps: Readonly<Record<string, unknown>> | null;
  readonly alternate: Fiber | null;
  readonly child: Fiber | null;
  readonly sibling: Fiber | null;
}

/** Runs in the page before React loads: notes what each drawing drew, as React's own tools do. */
function noteDrawings(): void {
  const DREW = 1;
  const FUNCTIONS = new Set([0, 11, 14, 15]);
  const drawings: Drawing[] = [];
  const visit = (fiber: Fiber, before: Fiber | null): void => {
    const props = fiber.memoizedProps;
    if (FUNCTIONS.has(fiber.tag) && fiber.flags & DREW && props) {
      const about = (props.room ?? props.person ?? props.member) as { displayName?: string } | undefined;
      drawings.push({ props: Object.keys(props), subject: (props.label as string | undefined) ?? about?.displayName });
    }
    if (fiber.child === before?.child) return;
    for (let child = fiber.child; child; child = child.sibling) visit(child, child.alternate);
  };
  Object.assign(window, {
    drawings,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      renderers: new Map(),
      inject: () => 1,
      checkDCE: () => {},
      onCommitFiberUnmount: () => {},
      onCommitFiberRoot: (_: number, { current }: { readonly current: Fiber }) => visit(current, current.alternate),
    },
  });
}

/** For `openPage`'s option `prepare`: the page notes what it draws from then on. */
export const notesDrawings = (page: Page): Promise<unknown> => page.addInitScript(noteDrawings);

/** What the page drew since it was asked last, once it is at rest. */
export async function drawnSince(page: Page): Promise<readonly Drawing[]> {
  return page.evaluate(async () => {
    await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
    return (window as unknown as { readonly drawings: Drawing[] }).drawings.splice(0);
  });
}

/** The subjects of those drawings whose component takes all these props. */
export function subjectsOf(drawings: readonly Drawing[], ...props: readonly string[]): readonly (string | undefined)[] {
  return drawings.filter((one) => props.every((name) => one.props.includes(name))).map(({ subject }) => subject);
}
