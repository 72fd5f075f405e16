import { useEffect, useState } from "react";

/**
 * Reads something about a subject, which its ids name, and again for another subject or `version`. Another version's
 * answer replaces the one before it once it is there; another subject's is never given. `read` stays the same function
 * and never fails.
 */
export function useRead<Reader, Subject extends readonly (string | undefined)[], Value>(
  reader: Reader,
  subject: readonly [...Subject],
  read: (reader: Reader, ...subject: Subject) => Promise<Value>,
  version?: unknown,
): "Reading" | Value {
  const [answer, setAnswer] = useState<{ readonly subject: string; readonly value: Value }>();
  const key = JSON.stringify(subject);

  // biome-ignore lint/correctness/useExhaustiveDependencies(subject): its key stands for it: owners write the list anew at every drawing.
  // biome-ignore lint/correctness/useExhaustiveDependencies(version): another version is read again.
  useEffect(() => {
    let isCurrent = true;
    void read(reader, ...subject).then((value) => {
      if (isCurrent) setAnswer({ subject: key, value });
    });
    return () => {
      isCurrent = false;
    };
  }, [reader, key, read, version]);

  return answer?.subject === key ? answer.value : "Reading";
}
