/** The two pages of Revolut Business that a person meets while connecting. */
import { escapeHtml } from '#shared/text';

/**
 * `content` goes into the form as raw HTML, so each caller must escape any outside text before
 * passing it here. The form has no action, so the browser posts back to the address it is on,
 * query included. The consent route relies on that to read the client again on POST.
 */
function page(content: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Revolut Business (sandbox)</title>
<style>
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; font: 15px system-ui; background: #f4f4f6; }
  form { display: grid; gap: 16px; width: 380px; padding: 32px; border-radius: 12px; background: white; }
  h1, p { margin: 0; }
  input, select, textarea, button { box-sizing: border-box; width: 100%; margin-top: 4px; padding: 10px; font: inherit; }
</style>
<form method="post">${content}</form>
</html>`;
}

export function noticePage(sentence: string): string {
  return page(`<p role="alert">${escapeHtml(sentence)}</p>`);
}

export function certificatePage(businessNames: string[]): string {
  // An option without a value attribute submits its text, so the form sends the business name
  // itself, which is the key by which the settings route looks the business up.
  const options = businessNames.map((name) => `<option>${escapeHtml(name)}</option>`).join('');
  return page(`<h1>Add an API certificate</h1>
  <label>Business <select name="business">${options}</select></label>
  <label>Title <input name="title" required></label>
  <label>OAuth redirect URI <input name="redirect" type="url" required></label>
  <label>X509 public key <textarea name="certificate" rows="8" required></textarea></label>
  <button>Continue</button>`);
}

export function clientIdPage(clientId: string): string {
  return page(`<h1>Certificate added</h1><label>Client ID <input readonly value="${escapeHtml(clientId)}"></label>`);
}

/**
 * Both buttons share the name `answer`, so only the pressed one is submitted.
 */
export function consentPage(businessName: string): string {
  return page(`<h1>Allow API access?</h1>
  <p>The application may read the accounts of ${escapeHtml(businessName)} and make payments from them.</p>
  <button name="answer" value="approve">Authorise</button>
  <button name="answer" value="deny">Deny</button>`);
}
