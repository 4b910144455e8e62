/** Asking the network service about checks, and asking the person before one is billed. */
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { uiLog } from '#pages/kit/ui-log';
import type { VerificationAnswer, VerificationOp } from '#shared/company/verification';

export const ROLE_REFUSED = 2095;

/** Never fails: a call that broke is answered as a refusal. */
export function callChecks(op: VerificationOp, company: number | string, arg?: unknown): Promise<VerificationAnswer> {
  return bridge
    .verificationsCall(op, company, arg)
    .catch((error) => ({ ok: false, error: ipcErrorText(error, 'No answer'), code: null }));
}

export function isRoleRefusal(answer: VerificationAnswer): boolean {
  return !answer.ok && answer.code === ROLE_REFUSED;
}

/** The company's checks as they stand. Blocks that ask together share one request in the core. */
export async function checksOf(companyId: number, tag = 'company-card'): Promise<VerificationAnswer> {
  const answer = await callChecks('list', companyId);
  if (!answer.ok && !isRoleRefusal(answer)) uiLog(tag, `the checks were not read — ${answer.error}`, companyId);
  return answer;
}

export function confirmPaid(title: string, message: string, confirmLabel: string): Promise<boolean> {
  return confirmSheet({ title, message, confirmLabel });
}

export function confirmPhone(name: string, self = false): Promise<boolean> {
  const message = self
    ? 'You scan a QR code with your phone, and Didit checks your ID and a selfie there. It takes about two minutes.'
    : `${name} scans a QR code with their phone, and Didit checks their ID and a selfie there. The check is billed.`;
  return confirmPaid(self ? 'Verify your identity' : `Verify ${name}`, message, 'Show the QR code');
}

export function confirmKyc(name: string): Promise<boolean> {
  const message = `Didit e-mails ${name} a link, and checks their ID and a selfie on their phone. The check is billed.`;
  return confirmPaid(`Verify ${name}`, message, 'E-mail the link');
}
