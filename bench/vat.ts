/** Assessing the VAT of a large company's documents, and assessing them again when nothing has changed. */
import { sql, transaction } from '#core/store/db';
import { assessCompany } from '#core/vat/assess';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { saveVatProfile } from '#core/vat/profile';
import { range } from '#shared/collections';
import { runCore } from '#testing/core-run';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { type Benchmark, measure, timeOnce } from './frame/measure';

const DOCUMENTS = 10_000;
const OTHER_COMPANIES = ['Boreas Marine Ltd', 'Northlight Holdings Ltd', 'Keel Management Ltd'];
/**
 * One berth of 500 and two lines of 250, which makes 1,000 for the document, each line at a rate
 * of 25.
 */
const THREE_LINES = ['Berth, 10 nights', 'Diesel', 'Sundries'].map((description, index) => ({
  description,
  total: index === 0 ? 500 : 250,
  vatRate: 25,
}));

/**
 * The floor: every stored reading is parsed once and thrown away, with no assessment made of it.
 */
function parseEveryReading(): void {
  for (const reading of sql<string>('SELECT parsed_json FROM parsed_invoices').pluck().all()) JSON.parse(reading);
}

export const run: Benchmark = async (folder) => {
  const core = await runCore(folder, { jobs: false });
  try {
    const mcId = addBank(CHARTER_COMPANY.name);
    for (const name of OTHER_COMPANIES) addLocalBank(name);
    saveVatProfile(mcId, MALTESE_CHARTER, null);
    transaction(() => {
      for (const index of range(DOCUMENTS)) {
        // Documents 0, 4, 8 and so on are legal fees, 2,500 in all; the other 7,500 have the three
        // lines.
        addReadInvoice(mcId, {
          invoiceNumber: `2026-${index}`,
          ...(index % 4 === 0 ? LEGAL_FEES : { lineItems: THREE_LINES }),
        });
      }
    });
    // Waited for before the clock starts, so that this check is not charged to the first
    // assessment.
    await ensureFiscalCheck(mcId);
    // Timed a single time, since a second call would already find the answers of the first. That
    // later case is measured below, over three runs, against the same floor.
    const firstMs = await timeOnce(() => assessCompany(mcId));
    const floor = { name: 'parsing the readings', value: await measure(parseEveryReading, 3) };
    return [
      { name: 'assessing 10,000 documents', value: firstMs, floor, target: { atMost: 5000 } },
      {
        name: 'again, with nothing changed',
        value: await measure(() => assessCompany(mcId), 3),
        floor,
        target: { atMost: 1000 },
      },
    ];
  } finally {
    await core.stop();
  }
};
