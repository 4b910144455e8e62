/**
 * Plays one of the desktop's programs for the app: `node desktop-tool.ts FOLDER TOOL ARGS…`. It notes the call in the
 * folder and answers what the test left there. Node runs it as it stands, so it imports nothing of ours.
 */
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [folder = '', tool = '', ...args] = process.argv.slice(2);
const CANCELLED = 1;

/** The headless shell has no viewer, and would save each PDF that a page shows. No answer is meant for that question. */
const OF_SHOWN_PDF = /^--filename=.*\/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.pdf$/;
if (args.some((arg) => OF_SHOWN_PDF.test(arg))) process.exit(CANCELLED);

function nextAnswer(): string | null {
  const [first] = readdirSync(join(folder, 'answers')).sort();
  if (!first) return null;
  const answer = readFileSync(join(folder, 'answers', first), 'utf8');
  rmSync(join(folder, 'answers', first));
  return answer;
}

if (tool === 'xsel') {
  const clipboard = join(folder, 'clipboard');
  if (args.includes('--input')) writeFileSync(clipboard, readFileSync(0));
  else process.stdout.write(readFileSync(clipboard));
} else {
  appendFileSync(join(folder, 'calls'), `${JSON.stringify({ tool, args })}\n`);
}

if (tool === 'zenity') {
  const answer = nextAnswer();
  const isAccepted = args.includes('--file-selection') ? Boolean(answer) : args.includes(`--ok-label=${answer}`);
  console.log(answer ?? '');
  process.exitCode = isAccepted ? 0 : CANCELLED;
}
