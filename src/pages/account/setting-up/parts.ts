/*
 * Draws the pieces of the setting-up screen: the picture of a copy on its way, the line of a
 * company, the reassurance and the god-mode block. The functions keep no state and build new
 * elements at each call, so a repaint means calling them again with newer data. What a step's
 * state or a status text is has been decided before it arrives in CompanyProgress or AdminBlock;
 * here it only gets a tone, a chip, a bar and a place.
 */
import { Check, Cloud, Laptop } from 'lucide';
import type { AccessRecord } from '#core/identity/access';
import { avatar, iconTile } from '#pages/kit/avatar';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import type { Icon } from '#pages/kit/icon';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { progressBar } from '#pages/kit/progress';
import { bullets, muted, strong, toned, truncated } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { range } from '#shared/collections';
import { kindOfCompanyType } from '#shared/company-kind';
import { capitalize, joinPresent } from '#shared/text';
import { kindWord } from '../identity/personal-model';
import { type AdminBlock, type CompanyProgress, STEP_NAMES, type StepState } from './model';

/**
 * Typed over every StepState, so a new state without a tone does not compile.
 */
const STEP_TONES: Record<StepState, Tone> = { done: 'ok', busy: 'accent', bad: 'warn', waiting: 'neutral' };
const ADMIN_TITLE = 'For a Tolvik admin · god mode';

/** The picture of a copy on its way to this Mac. */
export function flow(): HTMLElement {
  const end = (drawing: Icon, name: string, line: string) =>
    row({}, iconTile(drawing, { tone: 'accent', size: 36 }), stack({ gap: 0 }, strong(name), muted(line)));
  // Each dot carries its own number in `--place`, which lets one style rule treat the dots
  // differently.
  const dots = range(4).map((place) => el('i', { style: `--place: ${place}` }));
  // Hidden from screen readers, as it is a decoration and the heading already tells the same in
  // words.
  return el(
    'div',
    { class: 'tcu-flow', 'aria-hidden': 'true' },
    end(Cloud, 'Tolvik', `${SERVICE_NAME} · encrypted, dated`),
    stack({ gap: 2 }, el('div', { class: 'tcu-pipe' }, dots), muted('what your role allows · company by company')),
    end(Laptop, 'This Mac', 'works offline once here'),
  );
}

export function companyLine(company: AccessRecord, progress: CompanyProgress): HTMLElement {
  const { steps, status, isTrouble, bar, copyOf } = progress;
  // A blank company name falls back to the uid, so the avatar, the title and the bar's label all
  // have text.
  const name = company.companyName || company.companyUid;
  const kind = kindOfCompanyType(company.companyType);
  // STEP_NAMES fixes the order of the chips, and only a done step gets the check mark. In the
  // ledger phase, Found is 'ok' with a check, Ledger is 'accent' and the other two are 'neutral'.
  const stepChips = STEP_NAMES.map((step) =>
    chip(step, STEP_TONES[steps[step]], { icon: steps[step] === 'done' ? Check : undefined }),
  );
  // The bar and the copy's date may be null, and then their lines are not built. The bar's percent
  // is handed on as a share, so 15 becomes 0.15. Only the status text takes the warning tone in
  // trouble; the bar keeps its accent until the copy is done.
  return el(
    'div',
    { class: 'tcu-company' },
    avatar(name, { square: true, size: 32 }),
    stack(
      { gap: 0 },
      row({}, strong(truncated(name)), chip(capitalize(company.role || '—'))),
      muted(joinPresent([kind && kindWord(kind), company.title])),
    ),
    stack(
      { gap: 1 },
      row({ gap: 1 }, stepChips),
      bar && progressBar({ label: name, value: bar.percent / 100, tone: bar.isDone ? 'ok' : 'accent' }),
      muted(isTrouble ? toned('warn', status) : status),
      copyOf && muted(copyOf),
    ),
  );
}

/**
 * The common frame of the reassurance and both admin blocks: a title row above its content. The
 * title may be several pieces, as where adminView() puts a chip beside it.
 */
function block(title: Content, ...content: Content[]): HTMLElement {
  return stack({ gap: 2, class: 'tcu-block' }, row({}, title), ...content);
}

export function nothingElseToType(): HTMLElement {
  return block(
    strong('Nothing else to type'),
    bullets([
      `Your ${SERVICE_NAME} account is enough.`,
      `A new company appears by itself once someone gives you access on ${SERVICE_NAME}.`,
      'The bank is the only thing that still asks — with its own sign-in.',
    ]),
  );
}

export function adminView(admin: AdminBlock | null): Child {
  if (!admin) return null;
  // Returning here narrows the type, so the code below can use the count, names and note that only
  // the 'listed' kind has.
  if (admin.kind === 'needs-authenticator') {
    const advice = `Turn on an authenticator app for your ${SERVICE_NAME} account to see every company here.`;
    return block(strong(ADMIN_TITLE), muted(advice));
  }
  // The names are plain rows without an action: they tell what is listed and open nothing.
  // `admin.more` speaks for the companies beyond those named.
  return block(
    [strong(ADMIN_TITLE), chip('View only')],
    el('p', {}, admin.count),
    muted(
      'Nothing is copied to this Mac until you open a company. Acting (Pay, bank connection, payroll) still follows your own role in that company.',
    ),
    list(admin.names.map((title) => listRow({ title, end: muted('not downloaded') }))),
    admin.more && muted(admin.more),
    muted(admin.note),
  );
}
