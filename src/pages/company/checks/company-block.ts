/** The full company check: the register, the owners and AML, completed on the provider's page. */
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import type { VerificationAnswer, VerificationList } from '#shared/company/verification';
import { statusNote, subheading } from '../parts';
import { callChecks, checksOf, confirmPaid, isRoleRefusal } from './calls';
import { linkActions, runHere, smallButton, stateChip } from './parts';
import { ASKING, checkedPeople, needsNewCheck, WAITING_FOR_SET_UP } from './words';

const WHAT_IT_DOES =
  'Didit checks the company in its official register (and, as its workflow says, its officers, owners and AML). It opens in a window of this app — or copy the link for whoever holds the papers.';
const HOW_IT_RUNS = `Run by Didit through ${SERVICE_NAME} — this Mac never holds the Didit key or a document. The check asks first; it is billed.`;
const NOT_SET_UP = `The company check runs through Didit once Tolvik sets it up on ${SERVICE_NAME} (Keys → Didit).`;
const NOT_FOR_ROLE = 'Only the company’s Owners and Managers run its company check.';

/**
 * Returns the block at once with a waiting note, and fills it when `load` has its answer. `body`
 * holds the standing and its buttons, `note` the line below. Buttons that call the service go
 * through `act`, which lets one action run at a time and reads the checks again after a success.
 */
export function verificationBlock(companyId: number): HTMLElement {
  const body = stack({ gap: 2 });
  const note = statusNote(ASKING);
  let isActing = false;
  body.hidden = true;

  async function load(): Promise<void> {
    const answer = await checksOf(companyId, 'company-check');
    // Without an answer there is no standing to show, so only the note remains and gives the
    // reason.
    body.hidden = !answer.ok;
    if (!answer.ok) return fill(note, isRoleRefusal(answer) ? NOT_FOR_ROLE : answer.error);
    const list = answer.data ?? {};
    fill(body, standing(list));
    // During an action the note belongs to that action: `act` reloads while `isActing` is still
    // set, and writing here would wipe the words that `runHere` gave to `start`.
    if (!isActing) fill(note, list.configured?.kyb ? HOW_IT_RUNS : NOT_SET_UP);
  }

  async function act(label: string, run: () => Promise<VerificationAnswer>): Promise<void> {
    if (isActing) return;
    isActing = true;
    fill(note, label);
    try {
      const answer = await run();
      if (answer.ok) await load();
      else fill(note, answer.error);
    } catch (error) {
      fill(note, ipcErrorText(error, 'Something went wrong'));
    } finally {
      // Released on failure too, or one broken call would block the buttons until the block is
      // built anew.
      isActing = false;
    }
  }

  async function start(): Promise<void> {
    // Looked at before the question, so that nobody confirms a billed check that could not start.
    // `act` looks again, because another action may have begun while the question was open.
    if (isActing || !(await confirmPaid('Verify the company', WHAT_IT_DOES, 'Start the check'))) return;
    await act('Opening the check with Didit…', async () => {
      const answer = await callChecks('kyb', companyId);
      // `runHere` is awaited before the answer is returned, so the reload in `act` comes after it.
      // An answer without a link goes straight to the reload.
      if (answer.ok && answer.data?.url) fill(note, await runHere(answer.data.url, 'Company check'));
      return answer;
    });
  }

  function actions({ configured, kyb }: VerificationList): Content {
    const refresh = () => act('Asking Didit…', () => callChecks('refresh', companyId, kyb?.id));
    // False while a check is under way or approved, and then no start button is drawn.
    const starter = needsNewCheck(kyb) && smallButton(kyb ? 'Start again' : 'Start the check', start);
    return [
      configured?.kyb ? starter : muted(WAITING_FOR_SET_UP),
      kyb && linkActions(kyb),
      kyb && kyb.state !== 'approved' && smallButton('Check again', refresh),
    ].flat();
  }

  function standing(list: VerificationList): Content {
    const people = checkedPeople(list.kyb);
    const words = stack(
      { gap: 0 },
      row({}, 'Company check (KYB)', stateChip(list.kyb)),
      muted('The register, its owners and AML, completed on Didit’s page'),
    );
    return [
      row({ wrap: true, justify: 'space-between' }, words, row({ wrap: true }, actions(list))),
      people !== '' && el('div', {}, people),
    ];
  }

  void load();
  return el('div', { class: 'cc-block' }, subheading('Full company check'), body, note);
}
