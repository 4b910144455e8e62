/** Whether colleagues can hear of a payment. One of which nobody hears could be made twice. */
import { catchUp } from '#core/company/rules/source';
import { signedInAccount } from '#core/identity/access';
import { cursorOf, isBroken, pulledSince } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { sharingCompany } from '#core/sharing/outbox/hooks';
import { isHeard } from '#core/sharing/outbox/hooks/payments';
import { primaryOf } from '#core/store/companies';
import { updateRequired } from '#core/updater';
import { SERVICE_NAME } from '#shared/addresses';
import { steadyNow } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { isOfDisk } from '#shared/errors';
import { paymentRow } from './intents';

const LOG_IS_SILENT = `${SERVICE_NAME} does not say just now what colleagues are paying, so the same could go out from another bank without either of you seeing it. Nothing was sent just now — try again in a few minutes.`;

const nobodyHears = (why: string, way: string) =>
  `${SERVICE_NAME} ${why}, so nobody would hear of this payment, and a colleague could pay the same from another bank. Nothing was sent just now — ${way} first.`;
const APP_IS_OLD = nobodyHears('takes no changes from this version of the app', 'update the app');
const CODE_IS_WANTED = nobodyHears('waits for your authenticator code', 'enter it');
const NOT_TAKEN = nobodyHears('has not confirmed it', 'look at it under “Sync”');
const NOT_VERIFIED =
  'Colleagues’ changes can’t be verified on this computer, so it does not know what they have paid. Nothing was sent just now — contact Tolvik first.';

/** While a large company first sends its history, and over a yacht's line, the log takes a while. */
const LONGEST_WAIT_MS = 30 * SECOND_MS;

function silenceOf(companyUid: string, wasRead: boolean): string {
  const cursor = cursorOf(companyUid);
  const { lastError, registryRefused } = memory();
  if (registryRefused || updateRequired().required) return APP_IS_OLD;
  if (isBroken(cursor)) return NOT_VERIFIED;
  if (cursor.paused !== null) return CODE_IS_WANTED;
  if (isOfDisk(lastError)) return lastError;
  return wasRead ? NOT_TAKEN : LOG_IS_SILENT;
}

/**
 * Why a colleague could be paying the same unseen; null once the log was read and, with a payment, tells of it. Of two
 * payments for one thing, the later one in the log then knows of the other.
 */
export async function whyUnheard(mcId: number, paymentId: number | null = null): Promise<string | null> {
  const company = signedInAccount(mcId) ? sharingCompany(mcId) : null;
  if (!company) return null;
  const since = steadyNow();
  for (let attempt = 1; ; attempt++) {
    await catchUp(primaryOf(mcId));
    const row = paymentId === null ? null : paymentRow(paymentId);
    if (pulledSince(company, since) && (!row || isHeard(row))) return null;
    const { pulling, pushing } = memory();
    const isUnderWay = (pulling ?? pushing) !== null;
    if (attempt >= 2 && !(isUnderWay && steadyNow() < since + LONGEST_WAIT_MS))
      return silenceOf(company, pulledSince(company, since));
  }
}
