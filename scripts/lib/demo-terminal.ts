/** The terminal beside the demo, at which a person plays everything that is not the app. */
import { createInterface } from 'node:readline';
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import { sendMarketReceipt } from '#sandbox/demo/phone';
import type { Sandbox } from '#sandbox/sandbox';
import { errorText } from '#shared/errors';
import { isKeyOf } from '#shared/values';
import { type DemoComputers, hasComputer } from './demo-computers';

interface Demo {
  sandbox: Sandbox;
  computers: DemoComputers;
  /** What a newcomer needs to know, apart from the commands. */
  guide: string[];
}

interface Command {
  /** The name of what follows the command's word. */
  takes?: string;
  does: string;
  /** Answers what to say. */
  run(demo: Demo, given: string): string | Promise<string>;
}

/**
 * The one list of commands: `answer` looks up the typed word here and `helpText` prints the
 * entries in this order, so a new command needs only an entry. The `run` functions stand further
 * down, which works because function declarations are hoisted.
 */
const COMMANDS: Record<string, Command> = {
  open: { takes: 'ROLE', does: "opens that person's own computer, as another device", run: openComputer },
  phone: { takes: 'ROLE', does: 'signs that person in by the QR code on screen; "phone no" refuses', run: answerQr },
  receipt: { does: "sends a till slip from the crew's phone", run: sendReceipt },
  check: { takes: 'LINK', does: "checks a statement's signature, as anyone with its link can", run: checkStatement },
  help: { does: 'prints all this again', run: helpText },
  quit: { does: 'closes every window, as Ctrl+C does', run: quit },
};

/**
 * Ignores case, so "Manager" gives "manager". An unknown or missing name throws, and `answer`
 * shows the message as its reply, so callers need no check of their own.
 */
function personNamed(role: string): DemoPersonName {
  const name = role.toLowerCase();
  if (isKeyOf(name, DEMO_PEOPLE)) return name;
  throw new Error(`Name one of these: ${Object.keys(DEMO_PEOPLE).join(', ')}.`);
}

async function openComputer({ computers }: Demo, role: string): Promise<string> {
  const person = personNamed(role);
  if (!hasComputer(person)) {
    console.log('The open computers first send their newest work, which can take a minute…');
    await computers.shareAll();
  }
  // Asked after the wait, since typed lines are answered independently: a second "open" for the
  // same person may have got here meanwhile, and opening again would start two apps on one folder.
  if (computers.isOpen(person)) return `The ${person}'s computer is open already.`;
  // Read before `computers.open`, which writes a new computer's key; after that `hasComputer`
  // would be true and the hint would never appear.
  const firstSteps = hasComputer(person) ? '' : ` It is new: press "Sign in" there, then type "phone ${person}" here.`;
  computers.open(person);
  return `Opening the computer of ${DEMO_PEOPLE[person].name}.${firstSteps}`;
}

function answerQr({ sandbox: { network } }: Demo, role: string): string {
  if (role === 'no') {
    network.handoffs.refuse();
    return 'The phone refused.';
  }
  const person = DEMO_PEOPLE[personNamed(role)];
  network.handoffs.allow(person);
  return `${person.name} allowed the sign-in.`;
}

async function sendReceipt({ sandbox }: Demo): Promise<string> {
  await sendMarketReceipt(sandbox);
  return "Sent. Within a minute it documents the card payment at the market, in Aurelia's Bank tab.";
}

function checkStatement({ sandbox }: Demo, link: string): string {
  if (!URL.canParse(link)) return 'Press "Copy the check link" on an issued statement, and paste it after "check".';
  const check = sandbox.verifier.check(link);
  if (check.verdict === 'failed') return `Verification failed. ${check.reason}`;
  if (check.verdict === 'unsigned') return 'This document is not signed.';
  return `Signature verified: ${check.summary.ref}, of ${check.summary.holder}.`;
}

function helpText({ guide }: Demo): string {
  const commands = Object.entries(COMMANDS).map(([word, { takes = '', does }]) => {
    // Keeps the descriptions in one column: "phone ROLE" has 10 characters and gets two spaces.
    return `  ${`${word} ${takes}`.padEnd(12)}${does}`;
  });
  return [...guide, '', 'Type here:', ...commands].join('\n');
}

function quit({ computers }: Demo): string {
  // This only signals the apps. The run ends once the last of them has exited and `allClosed`
  // settles.
  computers.quitAll();
  return 'Closing…';
}

async function answer(demo: Demo, line: string): Promise<string> {
  // Only the first two words count: "phone manager now" gives "phone" and "manager". An empty line
  // gives the word "", which is no command, so the list of commands is the answer.
  const [word = '', given = ''] = line.trim().split(/\s+/);
  // Own keys only, so that typing "constructor" does not find what every object inherits.
  const command = Object.hasOwn(COMMANDS, word) ? COMMANDS[word] : undefined;
  try {
    // Awaited inside the `try`, so that a command whose promise rejects is answered with its error
    // text too; otherwise the rejection would escape this function.
    return (await command?.run(demo, given)) ?? `Type one of these: ${Object.keys(COMMANDS).join(', ')}.`;
  } catch (error) {
    return errorText(error);
  }
}

export function attendTerminal(demo: Demo): void {
  console.log(`\n${helpText(demo)}\n`);
  demo.sandbox.network.codes.onSent(({ to, purpose, code }) =>
    console.log(`The ${purpose} code for ${to} is ${code}.`),
  );
  // Given the output, it edits the line itself: the terminal's own editing would cut a check link short.
  createInterface({ input: process.stdin, output: process.stdout, prompt: '' })
    .on('line', async (line) => console.log(await answer(demo, line)))
    .on('SIGINT', () => demo.computers.quitAll());
}
