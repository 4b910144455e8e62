/** Fields for what the export lacks of a line, or what of it could not be read. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { amountInput, markInvalid, onEnterKey, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import type { TypedFacts } from '#shared/import/lines';
import type { LineView } from '#shared/import/sessions';
import { fromMinor } from '#shared/money';
import { typedMinor } from '#shared/typed-amount';
import type { ImportPage } from '../context';
import { openLine } from './open';

/**
 * Offers a date and a total field for a line that lacks them, and answers null if neither is
 * lacking or the session is not open. A value typed earlier keeps its field on show, so that it
 * can still be corrected. Saving checks the amount, sends the facts through page.run, then opens
 * the line again and paints.
 */
export function fillIn(page: ImportPage, { sessionId, index, line }: LineView): HTMLElement | null {
  const { typed = {}, currency } = line;
  const lacksDate = !line.date || typed.date !== undefined;
  const lacksTotal = !line.total || typed.total !== undefined;
  if (page.state.session?.status !== 'open' || !(lacksDate || lacksTotal)) return null;
  const date = textInput({ type: 'date', label: 'Date', value: typed.date });
  const total = amountInput({ label: 'Total', placeholder: 'Total', value: typed.total?.toFixed(2) });

  async function save(): Promise<void> {
    const minor = typedMinor(total.value, currency ?? 'EUR');
    // An empty total passes, so that a date can be saved alone. Text that gives no amount, or one
    // of zero, stops the save before anything is sent.
    if (total.value.trim() && !minor) {
      markInvalid(total, () => {});
      toast('Type the amount like 1,250.00.', { tone: 'error' });
      return;
    }
    // Empty fields are left out of the facts instead of being sent as empty values.
    const facts: TypedFacts = {
      ...(date.value && { date: date.value }),
      ...(minor && { total: fromMinor(minor, currency ?? 'EUR') }),
    };
    const isSaved = await page.run(() => bridge.importFillIn(sessionId, index, facts).then(() => true));
    if (isSaved && (await openLine(page, index))) page.paint();
  }

  for (const input of [date, total]) onEnterKey(input, save);
  return row({}, lacksDate && date, lacksTotal && total, button('Save', { size: 'small', onClick: save }));
}
