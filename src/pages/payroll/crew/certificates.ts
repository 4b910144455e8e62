/** A profile's certificates, with what a payroll person may do about each. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, wordsChip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { table } from '#pages/kit/table';
import { muted, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import {
  type CertificateView,
  type CertType,
  type CrewAccess,
  type CrewProfile,
  certLabel,
  missingDefaults,
  type ScanAnswer,
} from '#shared/crew';
import { localDay } from '#shared/days';
import { rowActions, withDetail } from '../panel/parts';
import { certificateForm } from './certificate-form';
import { certificateChip, certificateDates, certificateDetail } from './words';

export interface OpenProfile {
  mcId: number;
  profile: CrewProfile;
  access: CrewAccess;
  /** The employee's id, when the person looking may change them. */
  editable: number | null;
  signal: AbortSignal;
  redraw(): Promise<void>;
}

/** A type alone stands for an expected certificate that is not on file. */
type Line = CertificateView | CertType;

const size = 'small';

function openCertificateForm(opened: OpenProfile, start: { editing?: CertificateView; scan?: ScanAnswer } = {}): void {
  const { mcId, editable, signal, redraw } = opened;
  if (editable === null) return;
  void certificateForm({ mcId, employeeId: editable, signal, ...start }).then((isSaved) => (isSaved ? redraw() : null));
}

async function addFromScan(opened: OpenProfile): Promise<void> {
  const scan = await bridge.crewCertificateScan(opened.mcId);
  if (scan) openCertificateForm(opened, { scan });
}

function decisions({ mcId, redraw }: OpenProfile, id: number, name: string): Content {
  async function confirm(): Promise<void> {
    await bridge.crewCertificateDecide(mcId, id, 'confirmed').finally(redraw);
    toast('Confirmed — it counts now');
  }
  async function reject(): Promise<void> {
    const message =
      'It stays on record as rejected and does not count. The crew member can send a new one from Mossbinder.';
    if (!(await confirmSheet({ title: `Reject “${name}”?`, message, confirmLabel: 'Reject' }))) return;
    await bridge.crewCertificateDecide(mcId, id, 'rejected').finally(redraw);
  }
  return [button('Confirm', { size, kind: 'primary', onClick: confirm }), button('Reject', { size, onClick: reject })];
}

async function remove({ mcId, redraw }: OpenProfile, id: number, name: string): Promise<void> {
  const message =
    'The certificate leaves this profile (and Mossbinder). The scan stays in this company’s payroll folder.';
  if (!(await confirmSheet({ title: `Remove “${name}”?`, message, confirmLabel: 'Remove', danger: true }))) return;
  await bridge.crewCertificateRemove(mcId, id).finally(redraw);
}

function actionsOf(opened: OpenProfile, certificate: CertificateView): Content {
  const { id, name, status, hasFile } = certificate;
  if (id === null) return null;
  const open = hasFile && button('Open', { size, onClick: () => bridge.crewCertificateOpen(opened.mcId, id) });
  if (opened.editable === null) return rowActions(open);
  if (status === 'pending') return rowActions(open, decisions(opened, id, name));
  return rowActions(
    open,
    button('Edit', { size, onClick: () => openCertificateForm(opened, { editing: certificate }) }),
    button('Remove', { size, kind: 'quiet', onClick: () => remove(opened, id, name) }),
  );
}

function certificatesTable(opened: OpenProfile): HTMLElement {
  const { certificates } = opened.profile;
  const waits = ({ status }: CertificateView) => Number(status === 'pending');
  const cell =
    (held: (certificate: CertificateView) => Content, missing?: (type: CertType) => Content) => (line: Line) =>
      typeof line === 'string' ? missing?.(line) : held(line);
  const words = (certificate: CertificateView) =>
    withDetail(truncated(certificate.name), truncated(certificateDetail(certificate)));
  const state = (certificate: CertificateView) => wordsChip(certificateChip(certificate, localDay()));
  return table<Line>({
    label: 'Certificates',
    rows: [...certificates.toSorted((one, other) => waits(other) - waits(one)), ...missingDefaults(certificates)],
    rowAttributes: (line) => ({ class: typeof line === 'string' || line.status === 'rejected' ? 'pr-dim' : undefined }),
    columns: [
      { title: 'Certificate', grow: true, cell: cell(words, certLabel) },
      { title: 'Dates', cell: cell((certificate) => muted(certificateDates(certificate))) },
      { title: 'State', cell: cell(state, () => chip('Not on file')) },
      { title: 'Actions', titleHidden: true, cell: cell((certificate) => actionsOf(opened, certificate)) },
    ],
  });
}

export function certificatesTile(opened: OpenProfile): HTMLElement {
  const actions = opened.editable !== null && [
    linkButton('Type one in', () => openCertificateForm(opened)),
    button('Add certificate', { busyLabel: 'Reading the scan…', onClick: () => addFromScan(opened) }),
  ];
  const footer = muted(
    'Green valid · amber within 90 days · red expired. Expiries show in the company’s Renewals; crew can send a new one from Mossbinder.',
  );
  return card({ title: 'Certificates', actions, footer, flush: true }, certificatesTable(opened));
}
