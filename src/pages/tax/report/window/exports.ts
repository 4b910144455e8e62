/*
 * Makes the controls that export one company's VAT figures: a CSV put together here from a fresh
 * report, and two PDFs made through the bridge, the statement and the return worksheet. Each click
 * asks for the period anew, so the controls follow the chooser without being rebuilt. Success and
 * failure are both told in toasts.
 */
import type { StatementRequest } from '#core/statements/records';
import type { VatReport } from '#core/vat/summary/compute';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { downloadCsv } from '#pages/kit/download';
import { select } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import type { DatePreset } from '#pages/kit/periods';
import { toast, toastError } from '#pages/kit/toast';
import { storedLedger } from '#pages/navigation/stored';
import { plural } from '#shared/text';
import { tellUnlessCancelled } from '../../calls';
import type { TaxCompany } from '../../company';
import { choicesOf, EU_STATES, fileNameOf } from '../../words';
import { vatCsv } from '../body/csv';

interface Exported extends TaxCompany, Partial<Pick<StatementRequest, 'transactions'>> {
  period(): DatePreset;
  readReport(period: DatePreset): Promise<VatReport>;
}

async function exportVatCsv(source: Exported): Promise<void> {
  // Taken once before the wait, so that the file name and the figures belong to the same period
  // even if another is chosen meanwhile.
  const period = source.period();
  try {
    const report = await source.readReport(period);
    downloadCsv(`VAT-report-${period.label}`, vatCsv(report, period));
    toast(`VAT report exported: ${plural(report.rows.length, 'invoice')}`);
  } catch (error) {
    toastError(`VAT summary failed: ${ipcErrorText(error)}`);
  }
}

async function exportPdf(
  source: Exported,
  saved: string,
  kind: Pick<StatementRequest, 'docType' | 'vatReturnCountry'>,
): Promise<void> {
  const { managedClientId, clientLabel, accountHolder, accounts } = source;
  const period = source.period();
  const { from, to, label: rangeLabel } = period;
  // `kind` adds the document type and, for a return, its country; all else is the same for both
  // PDFs.
  const request = { managedClientId, from, to, rangeLabel, clientLabel, accountHolder, accounts, ...kind };
  // Loading the payments and exporting them form one promise, so `orRefusal` receives the outcome
  // of both.
  const save = async () => {
    // Payments that were passed in win, even an empty list; the stored ledger is read only when
    // none were given.
    const transactions = source.transactions ?? (await storedLedger(managedClientId, { period }));
    return bridge.exportHistory({ ...request, transactions, format: 'pdf' });
  };
  const answer = await orRefusal(save());
  if (!answer.ok) return tellUnlessCancelled('Export failed', answer.error);
  toast(`${saved} to ${fileNameOf(answer.savedTo)}${answer.notCertified ? `. ${answer.notCertified}` : ''}`);
}

export function exportControls(source: Exported): HTMLElement[] {
  // Only the label gains a word; the value stays as it is and is what goes out as
  // `vatReturnCountry`.
  const returns = choicesOf(EU_STATES).map(({ value, label }) => ({ value, label: `${label} return` }));
  const state = select(returns, {
    label: 'VAT return jurisdiction',
    value: 'MT',
    attributes: { title: 'VAT return jurisdiction' },
  });
  const busyLabel = 'Exporting…';
  return [
    button('Export CSV', { onClick: () => exportVatCsv(source) }),
    button('Export PDF', { busyLabel, onClick: () => exportPdf(source, 'VAT statement saved', { docType: 'vat' }) }),
    state,
    button('Export return', {
      busyLabel,
      // The state is read at the click, so the last choice counts.
      onClick: () =>
        exportPdf(source, 'VAT return worksheet saved', { docType: 'vat_return', vatReturnCountry: state.value }),
    }),
  ];
}
