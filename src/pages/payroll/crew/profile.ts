/** One person: who they are, their identity check, contract, payslips and certificates. */
import { UserX } from 'lucide';
import { personKycLine } from '#pages/company/checks/person-line';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { grid, row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { promptText } from '#pages/kit/sheets/prompt';
import { emptyState, loadInto, loadingState } from '#pages/kit/states';
import { eyebrow, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { type ContractSummary, type PayslipSummary, tolvikId } from '#shared/crew';
import { contractStatus } from '#shared/payroll/people';
import { periodLabel } from '#shared/payroll/periods';
import { joinPresent } from '#shared/text';
import { formatNumber } from '#shared/written-money';
import { CONTRACT_STATUS, SLIP_STATUS } from '../panel/model';
import { certificatesTile, type OpenProfile } from './certificates';
import { isOnPhoneApp, varnholtChip } from './words';

type EmployeeAction = (employeeId: number) => unknown;

interface ProfileOptions {
  signal: AbortSignal;
  onBack(): void;
  onEdit?: EmployeeAction;
  onRemove?: EmployeeAction;
  onAddContract?: EmployeeAction;
}

function moneyWords(amount: number, currency: string): string {
  return joinPresent([formatNumber(amount), currency], ' ');
}

async function invite({ mcId, profile, redraw }: OpenProfile, employeeId: number): Promise<void> {
  const address = await promptText({
    title: `Invite ${profile.name} to Mossbinder`,
    message: 'They get an e-mail with a link to Mossbinder on their phone.',
    label: 'Their e-mail',
    type: 'email',
    required: true,
    value: profile.invitedEmail ?? profile.email ?? '',
    confirmLabel: 'Send invitation',
    async onSubmit(email) {
      const answer = await bridge.crewInvite(mcId, employeeId, email);
      return answer.ok ? null : answer.error || 'Could not invite — try again.';
    },
  });
  if (!address) return;
  toast(`Invitation sent to ${address}`);
  await redraw();
}

function invitation(opened: OpenProfile, employeeId: number): Content {
  const { profile, access } = opened;
  if (isOnPhoneApp(profile)) return null;
  if (!access.signedIn) return muted('Sign in to Tolvik to invite them to Mossbinder.');
  if (!access.admin) return muted('Ask a manager to invite them to Mossbinder.');
  const label = profile.invitedAt ? 'Invite again' : 'Invite to Mossbinder';
  return button(label, { kind: 'primary', onClick: () => invite(opened, employeeId) });
}

function whoTile(opened: OpenProfile, { onEdit, onRemove }: ProfileOptions): HTMLElement {
  const { profile, access, editable } = opened;
  const { personUid, dateOfBirth } = profile;
  const mayGo = onRemove && profile.contracts?.length === 0;
  const footer =
    editable !== null &&
    row(
      { wrap: true },
      onEdit && button('Edit details', { onClick: () => onEdit(editable) }),
      mayGo && button('Delete profile', { kind: 'caution', onClick: () => onRemove(editable) }),
      invitation(opened, editable),
    );
  return card(
    { title: 'Who', footer },
    row(
      { wrap: true },
      el('h2', {}, profile.name || '—'),
      profile.status === 'inactive' ? chip('Inactive') : chip('Active', 'ok'),
      wordsChip(varnholtChip(profile)),
    ),
    keyValues([
      ['Role', profile.role],
      ['Nationality', profile.nationality],
      ['Date of birth', dateOfBirth && dayWord(dateOfBirth)],
      ['E-mail', profile.email],
      ['Phone', profile.phone],
      access.pay && ['IBAN', profile.ibanMasked],
      personUid && isOnPhoneApp(profile)
        ? ['Tolvik ID', tolvikId(personUid)]
        : ['Tolvik ID', null, 'once they sign in to Mossbinder'],
    ]),
  );
}

function identityTile({ mcId, profile: { personUid, name } }: OpenProfile): HTMLElement {
  const notYet = 'Their identity check runs on their own phone once they are on Mossbinder — invite them first.';
  return card(
    { title: 'Identity check' },
    personKycLine(mcId, personUid, name) ?? el('p', {}, notYet),
    muted(
      'A QR code for their phone, or a link by e-mail — never in this app. Tolvik keeps the result, never the document or their face.',
    ),
  );
}

function earlierLine({ role, startDate, endDate, monthlyAmount, currency }: ContractSummary): HTMLElement {
  const subtitle = `${dayWord(startDate)} – ${endDate ? dayWord(endDate) : 'open'}`;
  return listRow({ title: role || '—', subtitle, end: moneyWords(monthlyAmount, currency) });
}

function contractTile(contracts: readonly ContractSummary[], actions: Content): HTMLElement {
  const current = contracts.find((contract) => contractStatus(contract) === 'active') ?? contracts[0];
  if (!current) return card({ title: 'Contract', actions }, muted('No contract on file yet.'));
  const earlier = contracts.filter((contract) => contract !== current);
  return card(
    { title: 'Contract', chips: wordsChip(CONTRACT_STATUS[contractStatus(current)]), actions },
    keyValues([
      ['Role', current.role],
      ['From', dayWord(current.startDate)],
      ['Until', current.endDate ? dayWord(current.endDate) : 'open-ended'],
      ['Wage', `${moneyWords(current.monthlyAmount, current.currency)} a month · ${current.basis}`],
    ]),
    earlier.length > 0 && [eyebrow('Earlier'), list(earlier.map(earlierLine))],
  );
}

function payslipsTile(mcId: number, payslips: readonly PayslipSummary[]): HTMLElement {
  const line = ({ id, period, net, currency, status, hasPdf }: PayslipSummary) =>
    listRow({
      title: periodLabel(period),
      end: [
        hasPdf && button('Open', { size: 'small', onClick: () => bridge.payrollPayslipOpen(mcId, id) }),
        wordsChip(SLIP_STATUS[status]),
        el('span', { class: 'k-amount' }, moneyWords(net, currency)),
      ],
    });
  return card(
    { title: 'Payslips', class: 'pr-payslips' },
    payslips.length > 0
      ? list(payslips.map(line))
      : el('p', {}, 'No payslips yet — they appear here once a pay run issues them.'),
    muted('The last twelve, net. Each signed payslip reaches their phone once they are on Mossbinder.'),
  );
}

function payTiles({ mcId, profile, editable }: OpenProfile, { onAddContract }: ProfileOptions): HTMLElement[] {
  const { contracts, payslips } = profile;
  if (!contracts || !payslips) {
    const note = 'Pay is for payroll roles — the crew list shows certificates, never pay.';
    return [card({ title: 'Contract & payslips' }, muted(note))];
  }
  const add = editable !== null && onAddContract && button('Add contract', { onClick: () => onAddContract(editable) });
  return [contractTile(contracts, add), payslipsTile(mcId, payslips)];
}

export function crewProfileInto(host: HTMLElement, mcId: number, key: string, options: ProfileOptions): void {
  const { signal } = options;
  const back = linkButton('← People', options.onBack);
  const absent = () => [back, emptyState({ icon: UserX, title: 'This profile is not on this Mac.' })];
  const redraw: () => Promise<void> = loadInto(host, {
    signal,
    loading: loadingState('Opening the profile…'),
    read: () => Promise.all([bridge.crewProfile(mcId, key), bridge.crewOverview(mcId)]),
    failed: absent,
    draw([profile, { access }]) {
      if (!profile) return absent();
      const opened = { mcId, profile, access, editable: access.run ? profile.employeeId : null, signal, redraw };
      const [contract, payslips] = payTiles(opened, options);
      const top = grid({ columns: 2 }, whoTile(opened, options), grid({ columns: 1 }, identityTile(opened), contract));
      return [back, top, payslips, certificatesTile(opened)];
    },
  });
}
