/** What the people screens share while a company's list is open. */
import type { AccessRecord } from '#core/identity/access';
import type { PeopleOperation, PeopleResult } from '#core/identity/people';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { NO_INTERNET } from '#shared/errors';

export interface PeopleContext {
  mcId: number;
  /** In lower case. */
  companyUid: string;
  company: string;
  viewerUid: string | null;
  /** The viewer's, in this company. */
  abilities: readonly string[];
  /** The viewer's access to every other company. */
  elsewhere: readonly AccessRecord[];
  reload(): Promise<void>;
}

/** Never fails: every failure is a refusal with a finished sentence. */
export async function peopleCall(operation: PeopleOperation, ...args: unknown[]): Promise<PeopleResult> {
  if (!Object.hasOwn(bridge, 'peopleCall')) {
    return { ok: false, error: 'People is available in Tolvik Thistlecomb when you are signed in.', code: null };
  }
  return orRefusal(bridge.peopleCall(operation, ...args), NO_INTERNET);
}
