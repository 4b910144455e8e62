/** One-time codes. Nothing is mailed: tests read them here, and `npm start` prints them. */
import { randomInt } from 'node:crypto';

export interface SentCode {
  to: string;
  /** What it is for: "sign-in". */
  purpose: string;
  code: string;
}

export function newCode(): string {
  return String(randomInt(1_000_000)).padStart(6, '0');
}

/** "m•••@example.com". */
export function maskedAddress(email: string): string {
  return email.replace(/^(.)[^@]*/, '$1•••');
}

export class Codes {
  readonly #sent: SentCode[] = [];
  readonly #listeners: ((sent: SentCode) => void)[] = [];

  /** Makes a code, "mails" it and answers it. */
  send(to: string, purpose: string): string {
    const sent = { to, purpose, code: newCode() };
    this.#sent.push(sent);
    for (const listener of this.#listeners) listener(sent);
    return sent.code;
  }

  /** The latest code sent to an address, or to anyone. */
  last(to?: string): string {
    const sent = this.#sent.findLast((each) => to === undefined || each.to === to);
    if (!sent) throw new Error(`No code was sent to ${to ?? 'anyone'}.`);
    return sent.code;
  }

  onSent(listener: (sent: SentCode) => void): void {
    this.#listeners.push(listener);
  }
}
