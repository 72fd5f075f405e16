import type { ComponentPropsWithRef } from "react";

interface WebLinkProps extends Omit<ComponentPropsWithRef<"a">, "href" | "onClick"> {
  readonly address: string;
  readonly onOpen: (address: string) => void;
}

/** Leads to a page of the web. A press hands the address to whoever opens it: the window itself never goes there. */
export function WebLink({ address, onOpen, ...others }: WebLinkProps) {
  return (
    <a
      {...others}
      href={address}
      onClick={(event) => {
        event.preventDefault();
        onOpen(address);
      }}
    />
  );
}
