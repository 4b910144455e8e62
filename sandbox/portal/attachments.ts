/** The documents kept with a transaction or with a transfer that waits. */
import { records } from '#shared/values';
import { type Api, type ApiContext, bodyOf, found, refuse } from './api';
import { describeAttachment } from './rows';
import { waitingTransfer } from './transfers';

/**
 * One to forty letters, digits or spaces, then one dot and an extension in lower case. "Invoice
 * 12.pdf" passes; "invoice-12.pdf" and "scan.PDF" do not.
 */
const ACCEPTED_NAME = /^[A-Za-z0-9 ]{1,40}\.(pdf|jpe?g|png|webp|heic)$/;

/**
 * Booked rows and waiting transfers are searched together, so a document can be fetched by the
 * same routes before and after booking.
 */
function paymentsOf(context: ApiContext) {
  const { rows, transfers } = context.var.holder.state;
  return [...rows, ...transfers];
}

export function attachmentRoutes(api: Api): void {
  api.get('/transfers/:id/attachments', (context) => {
    const payment = paymentsOf(context).find(({ id }) => String(id) === context.req.param('id'));
    return context.json({ attachments: found(payment, 'Transfer').documents.map(describeAttachment) });
  });

  api.get('/transfer_attachment/:id', (context) => {
    const documents = paymentsOf(context).flatMap((payment) => payment.documents);
    const { name, bytes, contentType } = found(
      documents.find(({ id }) => String(id) === context.req.param('id')),
      'Attachment',
    );
    // The bytes are copied into a new array for the answer. The file name is percent-encoded, as
    // the filename* form requires, so spaces in it do not break the header.
    return context.body(new Uint8Array(bytes), 200, {
      'Content-Type': contentType ?? 'application/pdf',
      'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
    });
  });

  // First of two steps. The file is kept among the holder's uploads and its id is answered; the
  // transfer itself does not change until the PATCH route names that id.
  api.post('/transfers/:id/attachments', async (context) => {
    waitingTransfer(context);
    const file = (await context.req.formData()).get('file');
    if (!(file instanceof File) || !ACCEPTED_NAME.test(file.name)) refuse(400, 'FILE', 'The file is not accepted');
    const { holder } = context.var;
    const upload = { id: holder.nextId(), name: file.name, bytes: await file.bytes(), contentType: file.type };
    holder.state.uploads.push(upload);
    return context.json(upload.id);
  });

  api.patch('/transfers/:id/attachments', async (context) => {
    const { state } = context.var.holder;
    const transfer = waitingTransfer(context);
    for (const { id, attachment_size: size } of records((await bodyOf(context)).attachments)) {
      // Both the id and the size in bytes must match a kept upload, otherwise the answer is 404.
      const upload = found(
        state.uploads.find((kept) => kept.id === id && kept.bytes.length === size),
        'Upload',
      );
      // The upload moves from the holder's list to the transfer, so it can be attached once.
      // Naming the same id twice in one request is refused at the second entry.
      state.uploads = state.uploads.filter((kept) => kept !== upload);
      transfer.documents.push(upload);
    }
    return context.body(null, 204);
  });
}
