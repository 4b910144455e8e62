import { bridge } from '#pages/kit/bridge';
import { field, fieldGrid, select } from '#pages/kit/field';
import { sinceOpened } from '#pages/kit/opened';
import { toast } from '#pages/kit/toast';
import { CERT_TYPE_CODES, type CertificateView, type CertType, certLabel, type ScanAnswer } from '#shared/crew';
import { hasUnreadField, openForm, plainInput, saveButton } from '../panel/forms';

interface Subject {
  mcId: number;
  employeeId: number;
  signal: AbortSignal;
  editing?: CertificateView;
  scan?: ScanAnswer;
}

function ledeOf({ editing, scan }: Subject): string | null {
  if (scan) return scan.error ?? 'Read from the scan — check every field before it counts.';
  return editing ? null : 'Type the details as printed on the certificate.';
}

/** Answers whether a certificate was saved. */
export function certificateForm(subject: Subject): Promise<boolean> {
  const { mcId, employeeId, signal, editing, scan } = subject;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const start = editing ?? scan?.fields;
  let type = start?.type ?? 'stcw_basic';
  const name = plainInput(start?.name, { placeholder: certLabel(type) });
  const number = plainInput(start?.number);
  const issuer = plainInput(start?.issuer, { placeholder: 'Flag state, authority or training centre' });
  const issuedOn = plainInput(start?.issuedOn, { type: 'date' });
  const expiresOn = plainInput(start?.expiresOn, { type: 'date' });
  const types = CERT_TYPE_CODES.map((value) => ({ value, label: certLabel(value) }));

  function takeType(chosen: CertType): void {
    type = chosen;
    name.placeholder = certLabel(type);
  }

  async function save(): Promise<void> {
    if (hasUnreadField(form)) return;
    await bridge.crewCertificateSave(mcId, {
      id: editing?.id,
      employeeId,
      ...values(),
      filePath: scan?.filePath,
      sha256: scan?.sha256,
      mime: scan?.mime,
    });
    toast(editing ? 'Saved' : 'Certificate added');
    resolve(true);
    form.close();
  }

  const values = sinceOpened(editing ?? null, () => ({
    type,
    name: name.value,
    number: number.value,
    issuer: issuer.value,
    issuedOn: issuedOn.value,
    expiresOn: expiresOn.value,
  }));
  const form = openForm(signal, {
    title: editing ? `Edit ${editing.name}` : 'A certificate',
    note: ledeOf(subject),
    body: fieldGrid(
      2,
      field('Type', select(types, { value: type, onChange: takeType })),
      field('Name on it', name),
      field('Number', number),
      field('Issued by', issuer),
      field('Issued', issuedOn),
      field('Expires', expiresOn),
    ),
    buttons: [saveButton(editing ? 'Save' : 'Add certificate', save)],
    focus: start ? number : name,
    isFilled: scan !== undefined,
    width: 600,
  });
  form.signal.addEventListener('abort', () => resolve(false));
  return promise;
}
