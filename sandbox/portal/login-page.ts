/*
 * Builds the sign-in page as one HTML string, with the bank's name and the sandbox code filled in
 * on the server. Its script hashes the password with SHA-512 in the browser and sends the
 * credentials as headers, not in the body. If the answer's code is 2FA_REQUIRED, the hidden code
 * field is shown, and the next submit sends the same headers plus the one-time code.
 */
import { PORTAL_CODE } from './records';

/** The bank's own sign-in page. It calls the same route as the app does, whose answer sets the session cookie. */
export function loginPage(bankName: string): string {
  // The page and its script sit in one template literal, so a backtick or a placeholder meant for
  // the browser would have to be escaped here. In the script, padStart keeps two digits per byte:
  // 10 becomes "0a", and the hash always has 128 characters.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${bankName}</title>
<style>
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; font: 15px system-ui; background: #eef1f5; }
  form { display: grid; gap: 16px; width: 300px; padding: 32px; border-radius: 12px; background: white; }
  h1, p { margin: 0; }
  input, button { box-sizing: border-box; width: 100%; margin-top: 4px; padding: 10px; font: inherit; }
  button { border: 0; border-radius: 6px; color: white; background: #17406d; }
</style>
<form>
  <h1>${bankName}</h1>
  <label>Username <input name="username" required autofocus></label>
  <label>Password <input name="password" type="password" required></label>
  <label id="second-step" hidden>One-time code <input name="code" inputmode="numeric"></label>
  <button>Sign in</button>
  <p role="status"></p>
</form>
<script type="module">
  const form = document.querySelector('form');
  const status = document.querySelector('[role=status]');

  async function sha512Hex(text) {
    const digest = await crypto.subtle.digest('SHA-512', new TextEncoder().encode(text));
    return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  }

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const { username, password, code } = form.elements;
    const headers = { 'X-Username': username.value.trim(), 'X-Password': await sha512Hex(password.value) };
    if (code.value) Object.assign(headers, { 'X-Challenge-Type': 'plainOtp', 'X-Plain-Otp': code.value.trim() });
    const response = await fetch('/api/client/token', { method: 'POST', headers, body: '{}' });
    const answer = await response.json();
    status.textContent = response.ok ? 'You are signed in.' : answer.message;
    if (answer.code !== '2FA_REQUIRED') return;
    status.textContent = 'In this sandbox the code is always ${PORTAL_CODE}.';
    document.querySelector('#second-step').hidden = false;
    code.focus();
  });
</script>
</html>`;
}
