/** The way from a company's documents to those that it keeps on another platform. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { toast } from '#pages/kit/toast';
import { plural } from '#shared/text';

interface ImportOptions {
  mcId: number;
  records: boolean;
  /** Gives way to a sheet that is about to open, and answers what shows the library again after it. */
  makeWay(): () => unknown;
  reload(): Promise<void>;
}

/** Another core may serve fewer operations than this one. */
function offers(operation: keyof typeof bridge): boolean {
  return operation in bridge;
}

/** A core without the import's window has the Dext sheet, and one without that brings a whole export in at once. */
async function importDocuments({ mcId, makeWay, reload }: ImportOptions): Promise<void> {
  if (offers('importOpenWindow')) return bridge.importOpenWindow(mcId);
  if (offers('dextPreview')) {
    const { openDextWizard } = await import('#pages/import/dext-wizard');
    return openDextWizard({ managedClientId: mcId, clientLabel: '', onDone: makeWay() });
  }
  const answer = await bridge.dextImportStart(mcId);
  if (answer.ok) {
    toast(`${plural(answer.total, 'document')} from Dext — their files arrive in the background`);
    await reload();
  } else if (answer.error && answer.error !== 'cancelled') {
    toast(`Dext: ${answer.error}`, { tone: 'error' });
  }
}

export function importButton(options: ImportOptions): HTMLElement {
  const isAnyPlatform = options.records || offers('importOpenWindow');
  return button(isAnyPlatform ? 'Import…' : 'From Dext…', {
    title:
      'Import invoices & receipts from Dext, Hubdoc, AutoEntry, Xero, QuickBooks or any CSV / Excel file — line by line, in its own window',
    busyLabel: offers('importOpenWindow') || offers('dextPreview') ? undefined : 'Bringing them in…',
    attributes: { id: 'inv-import', 'aria-label': 'Import invoices and receipts — from Dext or another platform' },
    onClick: () => importDocuments(options),
  });
}
