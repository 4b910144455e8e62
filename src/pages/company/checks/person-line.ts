/** One member's identity check, for those who administer the company's people. */
import { type Content, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import type { Verification, VerificationAnswer, VerificationList } from '#shared/company/verification';
import { callChecks, checksOf, confirmKyc, confirmPhone, isRoleRefusal } from './calls';
import { amlChip, copyLink, phoneSheet, smallButton, stateChip } from './parts';
import { ASKING, NOT_SET_UP, needsNewCheck, personDetails } from './words';

/** Null without a person. */
export function personKycLine(
  companyId: number,
  personUid: string | null | undefined,
  name?: string | null,
): HTMLElement | null {
  if (!personUid) return null;
  // Uids are compared in lower case on both sides, so 'AB1' and 'ab1' are the same person; the
  // calls send this form too.
  const uid = personUid.toLowerCase();
  const who = name || 'the person';
  const line = row({ wrap: true }, muted(ASKING));

  async function load(note?: string): Promise<void> {
    const answer = await checksOf(companyId, 'people-kyc');
    // Each answer redraws the whole line, with the note last. If reading fails, the error replaces
    // the buttons as well.
    if (answer.ok) return fill(line, standing(answer.data ?? {}), note && muted(note));
    const refused = 'Only the company’s Owners and Managers run identity checks.';
    fill(line, muted(isRoleRefusal(answer) ? refused : answer.error));
  }

  async function act(waiting: string, run: () => Promise<VerificationAnswer>): Promise<void> {
    // The waiting words take the buttons away, so the line cannot start a second action while this
    // one runs, and no flag is needed. `load` brings them back afterwards, with a refusal as its
    // note.
    fill(line, muted(waiting));
    const answer = await run();
    await load(answer.ok ? undefined : answer.error);
  }

  async function startOnPhone(): Promise<void> {
    if (!(await confirmPhone(who))) return;
    await act('Asking Didit for the link…', async () => {
      const answer = await callChecks('kyc', companyId, { person_uid: uid, here: true });
      // The sheet is part of the action: `act` reads the checks again only after it has closed. A
      // refusal skips the sheet and reaches the line through the returned answer.
      if (answer.ok && answer.data?.url) await phoneSheet(answer.data.url, who);
      return answer;
    });
  }

  async function startByEmail(): Promise<void> {
    // The e-mail call passes the bare uid, while the QR call passes an object with `here`; the two
    // forms are not interchangeable at a glance, so keep them apart.
    if (await confirmKyc(who)) await act('Sending the link…', () => callChecks('kyc', companyId, uid));
  }

  function standing({ people, configured }: VerificationList): Content {
    const member = people?.find(({ person_uid }) => person_uid?.toLowerCase() === uid);
    const check = member?.kyc;
    // Someone missing from the list is told apart from a member without a check: the first gets
    // only a remark, the second the buttons to start.
    const offer = configured?.kyc ? startOffer(member !== undefined, check) : muted(NOT_SET_UP);
    return [stateChip(check), amlChip(member?.aml), offer, check && followUps(check)].flat();
  }

  function startOffer(isMember: boolean, check: Verification | null | undefined): Content {
    if (!isMember) return muted('Not an active member of this company');
    // While a check is under way or approved nothing new is offered; `followUps` has the buttons
    // for it.
    if (!needsNewCheck(check)) return null;
    return [
      smallButton('Show a QR code', startOnPhone),
      smallButton(check ? 'E-mail the link again' : 'E-mail the link', startByEmail),
    ];
  }

  function followUps(check: Verification): Content {
    const { id, url, state } = check;
    const details = personDetails(check);
    return [
      url && smallButton('Show the QR code', () => phoneSheet(url, who).then(() => load())),
      url && smallButton('Copy link', () => copyLink(url)),
      state !== 'approved' &&
        smallButton('Check again', () => act('Asking Didit…', () => callChecks('refresh', companyId, id))),
      details !== '' && muted(details),
    ];
  }

  void load();
  return line;
}
