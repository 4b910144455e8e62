/** Logins that wait in memory between two steps of a flow. They never reach the disk. */
import { perRun } from '#core/base/lifecycle';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';

const PENDING_TTL_MS = 3 * MINUTE_MS;

export interface HeldLogin {
  username: string;
  /** The password's SHA-512 digest, which the bank takes in its place. */
  hash: string;
  at: number;
}

export function wipe(login: HeldLogin): void {
  login.username = '';
  login.hash = '';
}

/** By managed client. */
class HeldLogins<Login extends HeldLogin> extends Map<number, Login> {
  /** Null, and dropped, once it has waited too long. */
  fresh(mcId: number): Login | null {
    const login = this.get(mcId);
    if (login && now() - login.at <= PENDING_TTL_MS) return login;
    this.drop(mcId);
    return null;
  }

  drop(mcId: number): void {
    const login = this.get(mcId);
    if (login) wipe(login);
    this.delete(mcId);
  }
}

export const awaitingCode = perRun(() => new HeldLogins<HeldLogin & { tries: number }>());
export const awaitingProof = perRun(() => new HeldLogins<HeldLogin>());
