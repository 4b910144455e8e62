/*
 * Shows a sheet of choices and turns what the person does into one answer. A row resolves the
 * promise with that option's own value, while Cancel, a dismissal and the link for an unlisted
 * bank resolve it with null. Each way out goes through finish, which closes the sheet before it
 * answers.
 */
import { button, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { openAskTolvikForBank } from '../connections/ask-tolvik';

export interface PickOption<Value> {
  value: Value;
  name: string;
  blurb: string;
  beta?: boolean;
}

interface PickList<Value> {
  title: string;
  note: string;
  options: readonly PickOption<Value>[];
  /** Offers to have the maker add a bank that is not listed. */
  offersOtherBank?: boolean;
}

/** Asks for one of a few things; null when the person picked none. */
export function pickOne<Value>({ title, note, options, offersOtherBank }: PickList<Value>): Promise<Value | null> {
  const { promise, resolve } = Promise.withResolvers<Value | null>();
  const finish = (value: Value | null) => {
    sheet.close();
    resolve(value);
  };
  // Answers null first, so the caller is not left waiting while the person writes to Tolvik, and
  // this sheet is closed before the next one opens.
  const askTolvik = () => {
    finish(null);
    openAskTolvikForBank();
  };
  const rows = options.map(({ value, name, blurb, beta }) =>
    listRow({
      title: row({}, name, beta && chip('Beta', 'accent')),
      subtitle: blurb,
      wrap: true,
      onOpen: () => finish(value),
    }),
  );
  const body = [list(rows), offersOtherBank && row({}, linkButton('Another bank? Tolvik adds it for you', askTolvik))];
  const footer = button('Cancel', { onClick: () => finish(null) });
  const sheet = openSheet({
    card: sheetCard({ title, note, body, footer, width: 540 }),
    onDismiss: () => finish(null),
  });
  return promise;
}
