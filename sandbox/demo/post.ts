/** The day's post for Aurelia: papers that nobody has brought to the app yet, under names that say where they go. */
import { invoicePdf } from '#sandbox/model/samples';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { addDays, localDay } from '#shared/days';
import { MISSING_INVOICE } from './books/stories';
import { TRADERS } from './books/traders';

const { chandler, shipyard } = TRADERS;

/**
 * The amounts in the names are plain text, so a changed fact needs a changed name: 9,680.00 is the
 * 8,000 of the line plus 21 %. The satisfies clause checks each entry yet keeps the keys, from
 * which todaysPost takes its return type.
 */
const POST = {
  missingInvoice: {
    name: 'Kalkara invoice for the payment of 1,864.40.pdf',
    daysAgo: 7,
    facts: { vendor: chandler, ...MISSING_INVOICE },
  },
  finalInvoice: {
    name: 'Astilleros final invoice for the payment of 9,680.00.pdf',
    daysAgo: 0,
    facts: { vendor: shipyard, number: 'F-0801', lines: [{ description: 'Teak deck repair', unitPrice: 8_000 }] },
  },
  newBill: {
    name: 'Kalkara bill for To Pay.pdf',
    daysAgo: 0,
    facts: { vendor: chandler, number: 'KM-5160', total: 318.6 },
  },
} satisfies Record<string, { name: string; daysAgo: number; facts: SampleFacts }>;

interface Paper {
  name: string;
  pdf: Uint8Array;
}

async function print({ name, daysAgo, facts }: (typeof POST)[keyof typeof POST]): Promise<Paper> {
  // The date comes last and so wins over one among the facts. Printed on 20 March, the missing
  // invoice is dated 13 March.
  return { name, pdf: await invoicePdf({ ...facts, date: addDays(localDay(), -daysAgo) }) };
}

/**
 * Prints anew on every call, one paper after the other.
 */
export async function todaysPost(): Promise<Record<keyof typeof POST, Paper>> {
  return {
    missingInvoice: await print(POST.missingInvoice),
    finalInvoice: await print(POST.finalInvoice),
    newBill: await print(POST.newBill),
  };
}
