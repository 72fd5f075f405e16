import type { BrowserLogin } from "../../../matrix-core/interface.ts";

/** Numbers the attempts to sign in, so that what comes of an attempt after its cancel changes nothing. */
export class SignInRegistry {
  #generation = 0;
  #login: BrowserLogin | undefined;

  /** Begins an attempt, which makes every earlier one stale. */
  start(): number {
    this.#generation += 1;
    return this.#generation;
  }

  isCurrent(attempt: number): boolean {
    return attempt === this.#generation;
  }

  /** Holds the attempt's login for a cancel; gives false when the attempt is stale already. */
  keep(attempt: number, login: BrowserLogin): boolean {
    if (!this.isCurrent(attempt)) return false;
    this.#login = login;
    return true;
  }

  /** The held login whose page is at the address. */
  loginAt(url: string): BrowserLogin | undefined {
    return this.#login?.authorisationUrl() === url ? this.#login : undefined;
  }

  release(attempt: number): void {
    if (this.isCurrent(attempt)) this.#login = undefined;
  }

  async cancel(): Promise<void> {
    this.#generation += 1;
    const login = this.#login;
    this.#login = undefined;
    await login?.cancel();
  }
}
