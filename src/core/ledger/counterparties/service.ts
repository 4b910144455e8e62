/** The network service's one route for counterparties. It names parties, and takes their profiles back. */
import { type Answer, http, resendingOnClockRefusal } from '#core/network/client';
import { signedHeaders, uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { NeedsPassphrase, NeedsSignIn } from '#core/network/errors';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';

const HTTP_TIMEOUT_MS = 25 * SECOND_MS;

/** Whether the company is not set up to ask, as opposed to the asking having failed. The pages word these four. */
export function needsSetUp(error: unknown): boolean {
  return /needs (passphrase|ingest key|sign-in|network)/.test(errorText(error));
}

export async function postParties(mcId: number, items: object[]): Promise<Answer> {
  const uid = uidOf(mcId);
  if (!uid) throw new Error('needs network');
  const url = companyUrl(uid, 'counterparties/resolve');
  const body = JSON.stringify({ items });
  try {
    return await resendingOnClockRefusal(() => {
      const headers = signedHeaders(mcId, uid, 'POST', 'counterparties', body, { url, requireIngest: true });
      return http(url, { method: 'POST', headers, body }, HTTP_TIMEOUT_MS);
    });
  } catch (error) {
    if (error instanceof NeedsPassphrase) throw new Error('needs passphrase', { cause: error });
    if (error instanceof NeedsSignIn) throw new Error('needs sign-in', { cause: error });
    throw error;
  }
}
