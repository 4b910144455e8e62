/*
 * Builds the screen shown once a document has been signed and saved, for a single document as well
 * as for a close pack. It takes the flow for the desk and the draft, and the core's answer for
 * paths, hash and link. Cards that depend on an optional value of that answer are made only when
 * the value is there, which is how one layout serves both. The caller reloads the desk's issued
 * list beforehand, since the card beside the main column is built from the desk.
 */
import type { IssuedStatement } from '#core/statements/issue';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { fileNameOf } from '#pages/kit/format';
import { stack, withAside } from '#pages/kit/layout';
import { muted, strong, toned } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { localDay, localTime } from '#shared/days';
import { joinPresent } from '#shared/text';
import { longWeekdayText } from '#shared/written-days';
import { DOCUMENTS } from '../documents';
import { checkRow, markedEyebrow } from '../parts';
import { copyLinkButton, issuedCard, revealButtons } from '../screen/issued';
import { documentTitle, type Flow } from '../steps/draft';
import { pathParts } from '../words';

const ISSUED_ROWS = 5;

/** A close pack has only its folder and its files. */
export type Issued = Pick<IssuedStatement, 'savedTo' | 'files'> & Partial<IssuedStatement>;

export function showDone(flow: Flow, issued: Issued): void {
  const { desk, draft } = flow;
  const { verifyUrl, notCertified } = issued;
  const main = [
    stack(
      { gap: 1 },
      markedEyebrow('done', toned('ok', `Issued · ${longWeekdayText(localDay())} at ${localTime(now())}`)),
      el('h2', {}, documentTitle(draft)),
      muted(desk.facts.companyLabel),
    ),
    filesCard(flow, issued),
    verifyUrl &&
      card(
        { title: 'Anyone can check it' },
        muted(
          'Scan the QR on its last page, or send this link — it shows the holder, the period and the totals, and that Tolvik signed them.',
        ),
        copyLinkButton(verifyUrl),
      ),
    card(
      { title: 'Its record' },
      muted(
        `Kept on this Mac and sent to ${SERVICE_NAME} with the company — your team and the owner see it was issued.`,
      ),
      linkButton('See it in the Issued list', desk.home),
    ),
    notCertified && card({ title: 'Trust' }, checkRow('warn', `Not certified by ${SERVICE_NAME}`, notCertified)),
    button('Make another document', { onClick: desk.home }),
  ];
  // Escape leads to the same place as the button for another document, because desk.home is handed
  // over as the way out.
  desk.show(DOCUMENTS[draft.kind].title, withAside(main, issuedCard(desk, ISSUED_ROWS)), desk.home);
}

function filesCard({ desk, draft }: Flow, { savedTo, files, hash }: Issued): HTMLElement {
  const isPack = draft.kind === 'pack';
  // For a pack the folder itself is the thing to show. Otherwise it is the first file, or the
  // place of saving when no files are named.
  const path = isPack ? savedTo : (files[0] ?? savedTo);
  // Keeps at most the two parts before the last one, which is set in bold after them: of a, b, c,
  // d it takes b and c. The full path stays in the tooltip.
  const folders = pathParts(path).slice(-3, -1);
  // The first file of a single document already stands in the path above, so only the rest are
  // named. A pack shows its folder there and therefore names each file.
  const names = joinPresent((isPack ? files : files.slice(1)).map((file) => fileNameOf(file)));
  return card(
    { title: isPack ? 'The folder' : 'The file' },
    el(
      'div',
      { class: 'st-path', title: path },
      folders.map((name) => `${name} › `),
      strong(fileNameOf(path, path)),
    ),
    hash && revealButtons(desk, hash),
    files.length > 1 && muted(`${isPack ? 'Inside' : 'Also saved'}: ${names}`),
  );
}
