/** The rules of the Revolut set-up guide, which the page and the core both follow. */

/** The certificate's common name, and the title that the person types in Revolut. */
export const REVOLUT_TITLE = 'Tolvik';

const SERVER_SHAPE = /^[A-Za-z0-9._:-]{8,128}$/;
const CLIPBOARD_SHAPE = /^[A-Za-z0-9_-]{22,128}$/;
const UUID_OR_HASH = /^[0-9a-f_-]+$/i;
const OWN_ID = /^(bc_|qz[-_:])/i;

export type RevolutStep = 'revolut' | 'clientId' | 'authorise' | 'connected';

export interface RevolutCopyLine {
  id: 'title' | 'redirect' | 'certificate' | 'address';
  label: string;
  value: string;
}

export function isClientId(typed: string): boolean {
  return SERVER_SHAPE.test(typed.trim());
}

/** Stricter than `isClientId`, because nobody said that the clipboard holds one. */
export function clipboardClientId(copied: string): string | null {
  const found = copied.trim();
  const isMixed = /[a-z]/i.test(found) && /\d/.test(found);
  return CLIPBOARD_SHAPE.test(found) && isMixed && !UUID_OR_HASH.test(found) && !OWN_ID.test(found) ? found : null;
}

export function revolutStep(facts: {
  connected: boolean;
  clientIdSaved: boolean;
  /** A Client ID of valid shape stands in the page's field. */
  typed?: boolean;
  wentToRevolut: boolean;
}): RevolutStep {
  if (facts.connected) return 'connected';
  if (facts.clientIdSaved || facts.typed) return 'authorise';
  return facts.wentToRevolut ? 'clientId' : 'revolut';
}

/** What the person copies into Revolut's form. `address` is the relay's, and null while it is off. */
export function revolutCopyLines(setup: {
  redirectUri: string;
  certificatePem: string;
  address: string | null;
}): RevolutCopyLine[] {
  const lines: RevolutCopyLine[] = [
    { id: 'title', label: 'Title', value: REVOLUT_TITLE },
    { id: 'redirect', label: 'OAuth redirect URI', value: setup.redirectUri },
    { id: 'certificate', label: 'X509 public key', value: setup.certificatePem.trim() },
  ];
  if (setup.address) lines.push({ id: 'address', label: 'Production IP whitelist', value: setup.address });
  return lines;
}
