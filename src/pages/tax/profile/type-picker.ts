import type { TxnVatReading } from '#core/vat/bank-rows/record';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { select } from '#pages/kit/field';
import { toast, toastError } from '#pages/kit/toast';
import { VAT_TYPE_LABELS, type VatType } from '#shared/vat-words';
import { choicesOf, DASH } from '../words';

/** Lets a person say what a bank movement is for VAT. The choice counts from the next preparation of a run. */
export function typePicker({ mcId, transferId, type, source }: TxnVatReading): HTMLElement {
  const isTyped = source === 'override';
  let saved: VatType | '' = isTyped ? type : '';
  const types = choicesOf(VAT_TYPE_LABELS).filter(({ value }) => value !== 'unknown');
  const picker = select<VatType | ''>([{ value: '', label: isTyped ? 'Clear my choice' : DASH }, ...types], {
    label: 'It is',
    value: saved,
    onChange: (chosen) => void save(chosen),
  });

  async function save(chosen: VatType | ''): Promise<void> {
    const answer = await orRefusal(bridge.vatTxnTypeSet(mcId, transferId, chosen || null, null));
    if (!answer.ok) {
      picker.value = saved;
      return toastError(answer.error, 'Could not save');
    }
    saved = chosen;
    toast(
      chosen
        ? `Marked as ${VAT_TYPE_LABELS[chosen].toLowerCase()} — prepare the run again to see it counted`
        : 'Choice cleared',
    );
  }

  return picker;
}
