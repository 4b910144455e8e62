/** Who is looking, and a word to a company's people. */
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { toast } from '#pages/kit/toast';
import { COMPANY_THREAD } from '#shared/company/thread';

/** The signed-in person's name, or their first e-mail address. */
export async function personName(): Promise<string | null> {
  const status = await bridge.sessionStatus().catch(() => null);
  return status?.person?.name?.trim() || status?.person?.emails[0]?.email || null;
}

/** Adds a note that the company's people read in their app. Answers whether it was saved; a failure has been told. */
export async function postCompanyNote(mcId: number, body: string, doneWords: string): Promise<boolean> {
  try {
    await bridge.notesAdd(mcId, COMPANY_THREAD, body);
  } catch (error) {
    toast(`The note was not saved: ${ipcErrorText(error)}`, { tone: 'error' });
    return false;
  }
  toast(doneWords);
  return true;
}
