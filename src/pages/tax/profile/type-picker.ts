/*
 * Draws a table of bank movements in which a person picks, in the last column, what a movement is
 * for VAT. A pick is sent through the bridge at once and, when it is accepted, written into the
 * reading from which the row was drawn, so that a later drawing from the same object shows it. The
 * figures of the run stay as they are until it is prepared again, as the toast says.
 */
import type { TxnVatReading } from '#core/vat/bank-rows/record';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { select } from '#pages/kit/field';
import { dayWord } from '#pages/kit/format';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { VAT_TYPE_LABELS, type VatType } from '#shared/vat-words';
import { scrollTable } from '../parts';
import { choicesOf, DASH, money } from '../words';

const MOST_SHOWN = 150;

/** Lets a person say what a bank movement is for VAT. The choice counts from the next preparation of a run. */
function typePicker(reading: TxnVatReading): HTMLElement {
  const { mcId, transferId, type, source } = reading;
  const isTyped = source === 'override';
  // The last choice known to be stored. Only a person's own choice fills it: a type that was read
  // by other means shows under "Read as" and leaves the picker empty.
  let saved: VatType | '' = isTyped ? type : '';
  // "unknown" can be the outcome of a reading but is not offered as an answer.
  const types = choicesOf(VAT_TYPE_LABELS).filter(({ value }) => value !== 'unknown');
  const picker = select<VatType | ''>([{ value: '', label: isTyped ? 'Clear my choice' : DASH }, ...types], {
    label: 'It is',
    value: saved,
    onChange: (chosen) => void save(chosen),
  });

  async function save(chosen: VatType | ''): Promise<void> {
    // The empty option is sent as null, which clears the choice.
    const answer = await orRefusal(bridge.vatTxnTypeSet(mcId, transferId, chosen || null, null));
    if (!answer.ok) {
      // The picker already shows the new choice when the save is refused, so it is put back to the
      // stored one.
      picker.value = saved;
      return toastError(answer.error, 'Could not save');
    }
    saved = chosen;
    // The run may be drawn again before it is prepared again.
    Object.assign(reading, chosen ? { type: chosen, source: 'override' } : { source: 'fallback' });
    toast(
      chosen
        ? `Marked as ${VAT_TYPE_LABELS[chosen].toLowerCase()} — prepare the run again to see it counted`
        : 'Choice cleared',
    );
  }

  return picker;
}

/** Movements of which a person has to say what they are. */
export function typingTable(label: string, movements: readonly TxnVatReading[]): HTMLElement {
  // Keeps the first 150 in the order given: of 200 movements the last 50 are not drawn.
  return scrollTable(label, movements.slice(0, MOST_SHOWN), [
    { title: 'Date', cell: ({ date }) => dayWord(date) },
    { title: 'Counterparty', wrap: true, cell: ({ counterparty, narrative }) => counterparty || narrative || DASH },
    { title: 'Amount', numeric: true, cell: ({ amount, currency }) => money(amount, currency) },
    { title: 'Read as', cell: ({ type }) => VAT_TYPE_LABELS[type] },
    { title: 'Why', wrap: true, cell: ({ signals, reason }) => muted(signals.join(' ') || reason) },
    { title: 'It is', width: 180, cell: typePicker },
  ]);
}
