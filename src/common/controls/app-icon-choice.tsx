import { createContext, type ReactNode, useContext } from "react";
import type { AppIconChoice } from "../../shared/core-port/settings.ts";

const ChoiceContext = createContext<AppIconChoice>("Flat");

/** Gives the reader's app icon to every view below that draws the app's face. */
export function AppIconChoiceProvider({
  choice = "Flat",
  children,
}: {
  readonly choice?: AppIconChoice | undefined;
  readonly children: ReactNode;
}) {
  return <ChoiceContext value={choice}>{children}</ChoiceContext>;
}

export function useAppIconChoice(): AppIconChoice {
  return useContext(ChoiceContext);
}
