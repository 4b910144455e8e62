import type { Visit } from './visit';

/** Two of Aurelia's cash withdrawals are in her euro box. The latest one, and the older ones, are not. */
export async function bookWithdrawals({ bridge, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  // The service books only a line that it has been told of.
  await bridge.syncLogNow(null);
  const read = await bridge.cashBook(mcId);
  const box = read.ok ? read.book.boxes.find(({ currency }) => currency === 'EUR') : null;
  if (!box) throw new Error('Aurelia has no euro box.');
  const { transfers } = await bridge.bankStoredTransactions(mcId, {
    page: 1,
    limit: 400,
    filter: { direction: 'out' },
  });
  for (const { id } of transfers.filter(({ narrative }) => narrative?.startsWith('ATM')).slice(1, 3)) {
    const booked = await bridge.cashBankLine(mcId, box.id, mcId, String(id), 'top_up');
    if (!booked.ok) throw new Error(`A withdrawal was not booked: ${booked.error}`);
  }
}
