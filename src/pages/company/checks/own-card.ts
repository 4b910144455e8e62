/** The signed-in person's own identity check. It is asked through any of their companies that allows it. */
import { card } from '#pages/kit/card';
import { type Content, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import type { OwnCheck, VerificationAnswer } from '#shared/company/verification';
import { callChecks, confirmPhone, isRoleRefusal } from './calls';
import { phoneSheet, smallButton, stateChip } from './parts';
import { ASKING, documentWords, NOT_SET_UP, needsNewCheck } from './words';

const HINT =
  'Done on your phone, once — it counts in every company you work for. Didit checks your ID and a selfie; Tolvik keeps the result, never the document or your face.';
const NOT_FOR_ROLE = 'Not available through your companies yet — it opens as soon as one of them allows it.';

/** Null without a company. */
export function myIdentityCard(companyUids: readonly string[]): HTMLElement | null {
  const [first] = companyUids;
  if (!first) return null;
  // The company through which the calls are made. It starts as the first one and moves to the one
  // that allowed the check, so `kycMe` goes through that company as well.
  let company = first;
  const line = row({ wrap: true }, muted(ASKING));

  async function ask(): Promise<VerificationAnswer> {
    const answer = await callChecks('me', company);
    // Only a refusal of the role sends the question on to the other companies; any other failure
    // is answered as it is.
    if (!isRoleRefusal(answer)) return answer;
    for (const other of companyUids.filter((uid) => uid !== company)) {
      const next = await callChecks('me', other);
      if (!next.ok) continue;
      // With A refusing and B answering, B is kept, and the next `ask` begins with B.
      company = other;
      return next;
    }
    // None of the others helped, so the refusal of the first one asked is what the person reads.
    return answer;
  }

  async function load(note?: string): Promise<void> {
    const answer = await ask();
    // The note follows the standing; if the checks cannot be read, the error takes the place of
    // both.
    if (answer.ok) fill(line, standing(answer.data ?? {}), note && muted(note));
    else fill(line, muted(isRoleRefusal(answer) ? NOT_FOR_ROLE : answer.error));
  }

  async function showLink(url: string | null | undefined): Promise<void> {
    // This waits until the sheet with the code is closed, so the standing read next can already
    // hold a result. Without a link the standing is simply read again.
    if (url) await phoneSheet(url);
    await load();
  }

  async function startOnPhone(): Promise<void> {
    // The name stays empty because the wording for oneself does not use it.
    if (!(await confirmPhone('', true))) return;
    fill(line, muted('Asking Didit for your link…'));
    const answer = await callChecks('kycMe', company);
    // The waiting words have replaced the buttons, so a refusal also goes through `load`, which
    // draws them again with the error behind them.
    await (answer.ok ? showLink(answer.data?.url) : load(answer.error));
  }

  async function startByEmail(): Promise<void> {
    fill(line, muted('Asking Didit to e-mail you…'));
    const answer = await callChecks('kycMe', company, { email: true });
    if (!answer.ok) return load(answer.error);
    // Without an address no e-mail is claimed, and the person is pointed to the QR code instead.
    const address = answer.data?.sent_to;
    await load(
      address
        ? `Didit has e-mailed the link to ${address} — open it on your phone.`
        : 'Your link is ready — scan the QR code.',
    );
  }

  function offer({ configured, kyc }: OwnCheck): Content {
    if (!configured?.kyc) return muted(NOT_SET_UP);
    const url = kyc?.url;
    // A link that exists is offered again. Without one, a check that is under way or approved
    // needs no button.
    if (!url && !needsNewCheck(kyc)) return null;
    return [
      url
        ? smallButton('Show the QR code', () => showLink(url), 'primary')
        : smallButton('Verify on my phone', startOnPhone, 'primary'),
      smallButton('E-mail me the link', startByEmail),
    ];
  }

  function standing(own: OwnCheck): Content {
    // The paper is named only for an approved check.
    const paper = own.kyc?.state === 'approved' ? documentWords(own.kyc) : '';
    return [stateChip(own.kyc), offer(own), paper !== '' && muted(paper)].flat();
  }

  void load();
  return card({ title: 'Identity check', subtitle: HINT }, line);
}
