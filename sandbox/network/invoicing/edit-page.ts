/** The service's own page for a draft, in the browser of a person who is signed in there. */
import { NETWORK_API_PATH } from '#shared/addresses';
import { escapeHtml } from '#shared/text';
import { trimmedOrNull } from '#shared/values';
import { refuse } from '../refusals';
import type { Invoices } from './invoices';
import { invoicingState } from './store';

/**
 * Cuts the path off at "/api/", so that "/x/api/v1" would give "/x/account/invoices/…". The id
 * matches digits only.
 */
const PATH = `${NETWORK_API_PATH.replace(/\/api\/.*$/, '')}/account/invoices/:id{[0-9]+}/edit`;

/**
 * Only the title is escaped here. Callers must escape whatever they put into the content, as the
 * form does with the note.
 */
function page(title: string, content: string): string {
  const head = `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title>`;
  return `${head}<h1>${escapeHtml(title)}</h1>${content}`;
}

export function editPage(invoices: Invoices): void {
  const { network } = invoices.desk.office;
  const named = (id: string | undefined) =>
    invoicingState(network).invoices.get(Number(id)) ?? refuse(404, null, 'No such draft.');

  network.routes.get(PATH, (context) => {
    const { number, note, sent } = named(context.req.param('id'));
    // A sent invoice gets no form. A form opened earlier can still be posted, and then
    // `deleteDraft` or `changeNote` refuses it.
    if (sent) return context.html(page(number, '<p>It has been sent, and can no longer be changed.'));
    const field = `<p><label>Note<br><textarea name="note">${escapeHtml(note ?? '')}</textarea></label>`;
    const buttons =
      '<p><button name="do" value="save">Save</button> <button name="do" value="delete">Delete draft</button>';
    return context.html(page(`Draft ${number}`, `<form method="post">${field}${buttons}</form>`));
  });

  network.routes.post(PATH, async (context) => {
    const invoice = named(context.req.param('id'));
    const form = await context.req.parseBody();
    // Any button value other than "delete" saves the note, also when none is sent.
    if (form.do === 'delete') invoices.deleteDraft(invoice);
    else invoices.changeNote(invoice, trimmedOrNull(form.note));
    const done = form.do === 'delete' ? 'deleted' : 'saved';
    // The invoice is still in hand after it has left the store, so its number can be shown for a
    // deleted draft too.
    return context.html(page(`${invoice.number} is ${done}`, '<p>You can go back to the app.'));
  });
}
