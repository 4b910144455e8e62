/** A run's table: its payslips, and the contracts that could not be computed. */
import { Send } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { type ButtonOptions, button, markBusy } from '#pages/kit/button';
import { chip, wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { type MenuItem, moreButton } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { table } from '#pages/kit/table';
import { muted, strong, toned, truncated } from '#pages/kit/text';
import { periodLabel } from '#shared/payroll/periods';
import type { BlockedContract, PayRun, PayrollDraft, Payslip, Settlement } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import { nearTime } from '#shared/written-days';
import { editContract } from '../contracts/form';
import { fmt, isDirect, providerById, toBePaid, withRun } from '../panel/model';
import { type Panel, rowActions } from '../panel/parts';
import { openItemForm } from './item-form';
import {
  deductionsText,
  ITEM_KIND_LABEL,
  isRestDropped,
  issueQuestion,
  itemText,
  restQuestion,
  statusWords,
} from './model';

const size = 'small';

/** Hands a draft to the payment sheet. */
export function payButton({ mcId, from, surface }: Panel, label: string, readDraft: () => Promise<PayrollDraft>) {
  // The draft is read when the button is pressed, not when it is drawn, so the payment sheet
  // starts from figures of that moment. The payment form is imported here too, and both loads run
  // side by side.
  async function pay(): Promise<void> {
    const [{ draft }, { openPaymentModal }] = await Promise.all([readDraft(), import('#pages/payments/sheet/form')]);
    // Both loads take time, and the surface may have gone meanwhile; then no payment sheet appears
    // over whatever the person moved on to.
    if (surface.signal.aborted) return;
    // A sheet makes way for the payment sheet, while another kind of surface stays open beneath
    // it.
    if (surface.kind === 'sheet') surface.close();
    openPaymentModal(mcId, { draft, from });
  }
  return button(label, { size, kind: 'primary', icon: Send, onClick: pay });
}

/** `question` is asked before anything is signed. */
export function issueButton(
  label: string,
  { busyLabel, ...look }: ButtonOptions,
  question: ReturnType<typeof issueQuestion>,
  issue: () => Promise<void>,
): HTMLElement {
  // A declined question returns before the button is marked, so it stays as it was. Otherwise
  // `issue()` starts first, `markBusy` runs right after it in the same turn, and the callback it
  // gives back runs whether signing succeeds or fails.
  async function onClick(control: HTMLButtonElement): Promise<void> {
    if (question && !(await confirmSheet(question))) return;
    await issue().finally(markBusy(control, busyLabel));
  }
  return button(label, { ...look, onClick });
}

/**
 * Items can be edited while the payslip is 'computed'. In any other status the chip has no click
 * handler and its title drops 'click to edit', leaving the kind alone.
 */
function itemChipsFor(panel: Panel, payslip: Payslip): HTMLElement[] {
  const isOpen = payslip.status === 'computed';
  return payslip.items.map((item) =>
    chip(itemText(item), 'busy', {
      title: joinPresent([ITEM_KIND_LABEL[item.kind], isOpen && 'click to edit']),
      onClick: isOpen ? () => openItemForm(panel, payslip, item) : undefined,
    }),
  );
}

function employeeCell(panel: Panel, payslip: Payslip): HTMLElement {
  const { employeeName, isFinal, providerId, ref, rulePack, ruleVersion, items } = payslip;
  // This is worked out even where `providerId` is null, but the chip below is then left out. A
  // provider id that the panel's state doesn't hold reads 'via payroll company'.
  const via = `via ${providerById(panel.state, providerId)?.name ?? 'payroll company'}`;
  return stack(
    { gap: 0, class: 'pr-employee' },
    row(
      {},
      el('span', { class: 'pr-name' }, truncated(employeeName)),
      isFinal && chip('Final pay', 'accent', { title: 'The contract ends this month' }),
      providerId !== null &&
        chip(via, 'neutral', { title: 'Paid through the payroll company’s consolidated settlement' }),
    ),
    muted(truncated(joinPresent([ref, `${rulePack} ${ruleVersion}`]))),
    items.length > 0 && row({ gap: 1, wrap: true, class: 'pr-items' }, itemChipsFor(panel, payslip)),
  );
}

/** For whoever knows that less is owed than was issued. They are asked again where another part has been paid meanwhile. */
export function restMenu({ mcId, surface, reread }: Panel, issued: Payslip | Settlement): HTMLElement | false {
  // The `net` key tells a payslip from a settlement. This one test picks both bridge calls and the
  // name on the menu, so a settlement record must not gain a `net` of its own.
  const isPayslip = 'net' in issued;
  const drop = isPayslip ? bridge.payrollPayslipDropRest : bridge.payrollSettlementDropRest;
  const owe = isPayslip ? bridge.payrollPayslipOweRest : bridge.payrollSettlementOweRest;
  // The first call names no amount. Null means the rest is dropped; a number is what still has to
  // be confirmed, and it is sent back once agreed. If 300 was agreed and the answer is 100, the
  // person is asked again about 100, so nobody drops a sum they haven't seen.
  async function dropRest(): Promise<void> {
    let rest = await drop(mcId, issued.id);
    while (rest !== null) {
      // A closed surface or a declined question ends the loop without rereading, as nothing was
      // agreed to.
      if (surface.signal.aborted || !(await confirmSheet(restQuestion(issued, rest)))) return;
      rest = await drop(mcId, issued.id, rest);
    }
    await reread();
  }
  // The two choices exclude each other: an 'issued' record can have its rest dropped, and one
  // whose rest was dropped can have it owed again. Any other record gives false, and no menu
  // button is drawn.
  const item: MenuItem | false =
    issued.status === 'issued'
      ? { label: 'Nothing more is owed…', onSelect: dropRest }
      : isRestDropped(issued) && {
          label: 'The rest is owed after all',
          onSelect: () => owe(mcId, issued.id).then(reread),
        };
  return item && moreButton(`More for ${isPayslip ? issued.employeeName : issued.providerName}`, () => [item]);
}

function statusChip(panel: Panel, payslip: Payslip): HTMLElement {
  // Waiting takes the place of the usual status words, so a payslip shows one chip or the other.
  return waitingChip(panel, payslip) ?? wordsChip(statusWords(payslip));
}

/** For a salary that can't go out now if those above it do. */
function waitingChip({ state }: Panel, { id }: Payslip): HTMLElement | null {
  const { room } = state;
  // Places count from 0, so with `atOnce` at 2 the first two can be paid now and the third, at
  // index 2, waits. A payslip that isn't in the list gets -1, which stays below an `atOnce` of
  // zero or more, so it shows its ordinary status. A null `room` means nothing waits.
  const isWaiting = room !== null && toBePaid(state).findIndex((payslip) => payslip.id === id) >= room.atOnce;
  const title = 'Issued. It can be paid from then, once those above are.';
  return isWaiting ? chip(`From ${nearTime(room.nextAt)}`, 'neutral', { title }) : null;
}

/**
 * A 'computed' payslip can still be changed and issued. In any other status it can be opened as a
 * PDF, with payment and the rest menu added as the status and the way of paying allow.
 */
function payslipActions(panel: Panel, payslip: Payslip, run: PayRun): Content {
  const { mcId } = panel;
  const { id, status } = payslip;
  if (status === 'computed') {
    const question = issueQuestion(run, `${payslip.employeeName}’s payslip`, [payslip]);
    const issue = () => bridge.payrollPayslipIssue(mcId, id).then(panel.reread);
    // An approved run takes no new items, yet a payslip in it that is still 'computed' can be
    // issued.
    return [
      run.status !== 'approved' &&
        button('+ Item', { size, kind: 'quiet', onClick: () => openItemForm(panel, payslip) }),
      issueButton('Issue payslip', { size, busyLabel: 'Signing…' }, question, issue),
    ];
  }
  // Paying from here needs a direct transfer that is 'issued'. The rest menu also shows for a
  // payslip that isn't direct once it is 'paid'; `restMenu` then has at most the choice to owe the
  // rest again.
  const isOwnTransfer = isDirect(payslip);
  return [
    button('Open PDF', { size, onClick: () => bridge.payrollPayslipOpen(mcId, id) }),
    isOwnTransfer && status === 'issued' && payButton(panel, 'Pay…', () => bridge.payrollPayslipPayDraft(mcId, id)),
    (isOwnTransfer || status === 'paid') && restMenu(panel, payslip),
  ];
}

/**
 * The cases are tried in order: a contract that is ready gets its payslip, a reason about
 * verification leads to the rule packs, and the remaining ones lead to the contract.
 */
function blockedAction(panel: Panel, { period }: PayRun, { contractId, reason, isReady }: BlockedContract): Content {
  if (isReady) {
    const add = async () => {
      // Passing the contract's id computes for this one contract. The answer is a whole run, which
      // is put into the panel's runs without rereading the rest.
      const run = await bridge.payrollRunCompute(panel.mcId, period, contractId);
      panel.show({ runs: withRun(panel.state.runs, run) });
    };
    return button('Add payslip', { size, onClick: add });
  }
  // The choice rests on the wording of the reason: 'not verified' and 'Verification needed' both
  // match. A reason reworded without 'verif' would offer the contract form instead.
  if (/verif/i.test(reason)) {
    // The packs are read before `show` is called, so the tab and its contents change together.
    const verify = async () =>
      panel.show({ tab: 'packs', packsOfRun: await bridge.payrollRulePacks(panel.mcId, period) });
    return button('Verify rule pack…', { size, onClick: verify });
  }
  const contract = panel.state.contracts.find(({ id }) => id === contractId);
  // With no such contract in the panel's state there is nothing to open, so the row has no button.
  if (!contract) return null;
  return button('Edit contract…', { size, onClick: () => editContract(panel, contract) });
}

function blockedRow(panel: Panel, run: PayRun, blocked: BlockedContract): HTMLElement {
  const words = stack(
    { gap: 0 },
    el('span', { class: 'pr-name' }, blocked.employeeName),
    toned(blocked.isReady ? 'warn' : 'bad', blocked.reason),
  );
  // The cells must span the eight columns of `payslipsTable`: one for the chip, six for the name
  // and reason, one for the actions. Adding or removing a column there means changing the colspan
  // here.
  return el(
    'tr',
    {},
    el('td', {}, blocked.isReady ? chip('Missing', 'warn') : chip('Blocked', 'bad')),
    el('td', { colspan: 6, 'data-wrap': '' }, words),
    el('td', {}, rowActions(blockedAction(panel, run, blocked))),
  );
}

export function payslipsTable(panel: Panel, run: PayRun): HTMLElement {
  const element = table({
    label: `Payslips of ${periodLabel(run.period)}`,
    rows: run.payslips,
    columns: [
      { title: 'Status', cell: (payslip) => statusChip(panel, payslip) },
      { title: 'Employee', grow: true, cell: (payslip) => employeeCell(panel, payslip) },
      { title: 'Days', numeric: true, cell: ({ daysWorked, daysInPeriod }) => `${daysWorked}/${daysInPeriod}` },
      { title: 'Gross', numeric: true, cell: ({ gross }) => fmt(gross) },
      { title: 'Deductions', numeric: true, cell: deductionsText },
      { title: 'Net', numeric: true, cell: ({ net, currency }) => strong(fmt(net, currency)) },
      { title: 'Employer cost', numeric: true, cell: ({ employerCost }) => fmt(employerCost) },
      { title: 'Actions', titleHidden: true, cell: (payslip) => rowActions(payslipActions(panel, payslip, run)) },
    ],
  });
  // Blocked contracts aren't payslips and have no amounts for the column cells to read, so their
  // rows are built by hand and follow the payslips.
  element.querySelector('tbody')?.append(...run.blocked.map((blocked) => blockedRow(panel, run, blocked)));
  return element;
}
