/** One month's run: its totals, payslips, final pay and settlements. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import { chip, wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row, section } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { periodLabel } from '#shared/payroll/periods';
import type { FinalPay, PayRun, Payslip, Settlement } from '#shared/payroll/records';
import { plural } from '#shared/text';
import { fmt, withRun } from '../panel/model';
import type { Panel } from '../panel/parts';
import { openItemForm } from './item-form';
import { approvalQuestion, issueQuestion, openFinalPay, runFigures, settlementNote, statusWords } from './model';
import { issueButton, payButton, payslipsTable, restMenu } from './payslips';

const size = 'small';

/** One after another, up to the first that is refused. */
async function issueAll({ mcId, reread }: Panel, payslips: readonly Payslip[]): Promise<void> {
  try {
    // Each call is awaited before the next starts. If the second of five is refused, the first
    // stays issued and the last three are not tried.
    for (const { id } of payslips) await bridge.payrollPayslipIssue(mcId, id);
  } catch (error) {
    toastError(error);
  }
  // Runs after a refusal as well, because the payslips before it have been issued and the panel
  // must show them so.
  await reread();
}

function runActions(panel: Panel, run: PayRun): Content {
  const { id, status, payslips } = run;
  // Only a draft with at least one payslip has actions. A run in which every contract was blocked
  // can't be approved from here.
  if (status !== 'draft' || payslips.length === 0) return null;
  // Payslips issued earlier are left out, so the number on the button is what is still to be
  // issued.
  const computed = payslips.filter((payslip) => payslip.status === 'computed');
  const approve = async () => {
    const question = approvalQuestion(run);
    // No question means nothing is in doubt, and the run is approved without asking. A declined
    // one leaves it a draft.
    if (question && !(await confirmSheet(question))) return;
    const approved = await bridge.payrollRunApprove(panel.mcId, id);
    panel.show({ runs: withRun(panel.state.runs, approved) });
  };
  const all = plural(computed.length, 'payslip');
  // The doubts are worked out for the computed payslips alone, so a payslip that is already issued
  // raises none here.
  const question = issueQuestion(run, all, computed);
  const issue = () => issueAll(panel, computed);
  return [
    button('Approve run', { onClick: approve }),
    computed.length > 1 && issueButton(`Issue ${all}`, { kind: 'primary', busyLabel: 'Signing…' }, question, issue),
  ];
}

function finalPaySection(panel: Panel, entry: FinalPay & { payslip?: Payslip }): HTMLElement {
  const { employeeName, endDate, suggestions, payslip } = entry;
  // The basis is split off because it plays two parts: the subtitle of the row, and the note of
  // the item once the form opens.
  const lines = suggestions.map(({ basis, ...item }) => {
    const onClick = () => payslip && openItemForm(panel, payslip, { ...item, notes: basis });
    // An amount of 0 means that no sum is suggested. The button then names none, the form opens
    // with an empty amount, and its save refuses to go on until one is entered.
    const add = button(item.amount === 0 ? 'Add…' : `Add ${fmt(item.amount)}`, { size, onClick });
    return listRow({ title: item.label, subtitle: basis, end: add, wrap: true });
  });
  return section(
    {
      title: `Final pay — ${employeeName} · last day ${dayWord(endDate)}`,
      subtitle: 'Suggested termination items. Each one is added only when you confirm it.',
    },
    list(lines),
  );
}

function settlementActions(panel: Panel, settlement: Settlement, run: PayRun): Content {
  const { mcId } = panel;
  const { id, status, toPay, currency, providerName } = settlement;
  // A statement still in the computed state can only be issued. Opening, paying and the rest menu
  // come after that.
  if (status === 'computed') {
    // The payslips tied to this settlement are looked up for the question: their number goes into
    // its title, and their doubts are raised before the statement is issued.
    const covered = run.payslips.filter(({ settlementId }) => settlementId === id);
    const what = `${providerName}’s statement with its ${plural(covered.length, 'payslip')}`;
    const question = issueQuestion(run, what, covered);
    const issue = () => bridge.payrollSettlementIssue(mcId, id).then(panel.reread);
    return issueButton('Issue statement', { size, busyLabel: 'Issuing payslips + statement…' }, question, issue);
  }
  const draft = () => bridge.payrollSettlementPayDraft(mcId, id);
  // Pay is offered only while the status is 'issued'. In a later state such as 'paid' the
  // statement can still be opened.
  return [
    button('Open statement', { size, onClick: () => bridge.payrollSettlementOpen(mcId, id) }),
    status === 'issued' && payButton(panel, `Pay ${fmt(toPay, currency)}…`, draft),
    restMenu(panel, settlement),
  ];
}

function settlementSection(panel: Panel, settlement: Settlement, run: PayRun): HTMLElement {
  const { providerName, lines, total, currency } = settlement;
  // Fees are muted so that they stand apart from the pay they are charged on. The total below is
  // the settlement's own figure and is not added up from these rows.
  const facts = lines.map(({ label, amount, kind }): [Content, Content] =>
    kind === 'fee' ? [muted(label), muted(fmt(amount))] : [label, fmt(amount)],
  );
  return section(
    {
      title: `Consolidated settlement — ${providerName}`,
      chips: wordsChip(statusWords(settlement)),
      subtitle: settlementNote(settlement),
      actions: settlementActions(panel, settlement, run),
    },
    keyValues(facts, { spread: true, total: [`Total to ${providerName}`, fmt(total, currency)] }),
  );
}

export function runCard(panel: Panel, run: PayRun): HTMLElement {
  // Any status but 'approved' is shown as a draft. Approval also empties openFinalPay, so the
  // final pay sections disappear while the settlements remain.
  return card(
    {
      title: el('span', { title: run.period }, periodLabel(run.period)),
      chips: run.status === 'approved' ? chip('Approved', 'ok') : chip('Draft', 'warn'),
      actions: runActions(panel, run),
      flush: true,
      class: 'pr-run',
    },
    row({ gap: 8, wrap: true, align: 'end', class: 'pr-figures' }, runFigures(run).map(figure)),
    payslipsTable(panel, run),
    openFinalPay(run).map((entry) => finalPaySection(panel, entry)),
    run.settlements.map((settlement) => settlementSection(panel, settlement, run)),
  );
}
