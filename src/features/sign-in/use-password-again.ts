import { type RefObject, useEffect } from "react";

/** Selects the password after each problem: nobody sees what the field holds, so whoever types it again starts from nothing. */
export function usePasswordAgain(field: RefObject<HTMLInputElement | null>, problem: string | undefined): void {
  useEffect(() => {
    if (problem !== undefined) field.current?.select();
  }, [field, problem]);
}
