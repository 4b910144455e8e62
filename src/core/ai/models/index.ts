/** The model door: which model serves each class of task, and what is remembered about each. */
import { background } from '#core/base/background';
import { addNotice } from '#core/store/notices';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { isRecord, record, textOrNull, texts } from '#shared/values';
import { AI_TASKS, type AiTask, DEFAULT_TASKS, isVersionOf, MODEL_RE, modelWords, TASK_WORDS } from './catalogue';
import { doorState, isWithin, type ModelSwitch, updateDoor } from './state';

const GONE_MS = DAY_MS;
const REFUSED_MS = 30 * DAY_MS;
const LIST_TRUST_MS = 7 * DAY_MS;
const MODELS_PER_LIST = 4;
const SWITCHES_KEPT = 20;

export function listFor(task: AiTask): string[] {
  return [...(doorState().network?.tasks[task] ?? DEFAULT_TASKS[task])];
}

function isGone(model: string): boolean {
  return isWithin(GONE_MS, doorState().gone[model]);
}

/** An alias and its dated versions match both ways. Without a list to believe, every model counts. */
function listed(model: string): boolean {
  const { ok, ids, checkedAt } = doorState().available;
  if (!ok || ids.length === 0 || !isWithin(LIST_TRUST_MS, checkedAt)) return true;
  return ids.some((id) => isVersionOf(id, model) || isVersionOf(model, id));
}

/** The models to try, best first. When none seems usable, all are tried. */
export function modelsFor(task: AiTask): string[] {
  const all = listFor(task);
  const usable = all.filter((model) => !isGone(model) && listed(model));
  return usable.length > 0 ? usable : all;
}

export function servedModel(task: AiTask): string | null {
  return doorState().served[task]?.model ?? null;
}

/** With a reason, a change of model is recorded and the person is told, once for each such change. */
export function noteServed(task: AiTask, model: string, why?: string | null): void {
  const from = servedModel(task);
  const at = nowIso();
  const served = { ...doorState().served, [task]: { model, at } };
  if (!from || from === model || !why) {
    updateDoor({ served });
    return;
  }
  const change = { task, from, to: model, why, at };
  updateDoor({ served, switches: [change, ...doorState().switches].slice(0, SWITCHES_KEPT) });
  background('[ai] notice of a model switch', () => announce(change));
}

function announce({ task, from, to, why }: ModelSwitch): void {
  addNotice(
    'ai.model.switched',
    { task, task_words: TASK_WORDS[task], from, from_words: modelWords(from), to, to_words: modelWords(to), why },
    { onceKey: `ai.switch:${task}:${from}>${to}` },
  );
}

export function noteGone(model: string): void {
  updateDoor({ gone: { ...doorState().gone, [model]: nowIso() } });
}

export function noteRefused(model: string, param: string): void {
  const { refused } = doorState();
  updateDoor({ refused: { ...refused, [model]: { ...refused[model], [param]: nowIso() } } });
}

/** The parameters that are still left out for this model. */
export function refusedParams(model: string): string[] {
  return Object.entries(doorState().refused[model] ?? {})
    .filter(([, at]) => isWithin(REFUSED_MS, at))
    .map(([param]) => param);
}

function cleanList(value: unknown): string[] {
  const ids = texts(value).map((id) => id.trim().toLowerCase());
  return unique(ids.filter((id) => MODEL_RE.test(id))).slice(0, MODELS_PER_LIST);
}

/** Takes the `ai` member of the network service's "me" answer. */
export function rememberNetworkModels(ai: unknown): void {
  const { tasks, version, updated_at: updatedAt, updated_by: updatedBy } = record(ai);
  if (!isRecord(tasks)) return;
  const lists = AI_TASKS.map((task) => [task, cleanList(tasks[task])] as const);
  updateDoor({
    network: {
      tasks: Object.fromEntries(lists.filter(([, models]) => models.length > 0)),
      version: typeof version === 'number' && Number.isFinite(version) ? version : null,
      updatedAt: textOrNull(updatedAt)?.slice(0, 40) ?? null,
      updatedBy: textOrNull(updatedBy)?.slice(0, 120) ?? null,
      receivedAt: nowIso(),
    },
  });
}

export interface TaskStatus {
  task: AiTask;
  label: string;
  model: string;
  modelWords: string;
  /** The models that would take over, in order. */
  inLine: string[];
  servedBy: string | null;
}

/** The door as the Settings window shows it. Models are given by their display names, except in `tasks[].model`. */
export interface DoorStatus {
  source: 'tolvik' | 'built-in';
  version: number | null;
  updatedAt: string | null;
  updatedBy: string | null;
  tasks: TaskStatus[];
  check: { at: string | null; ok: boolean; error: string | null; models: number };
  gone: { model: string; at: string }[];
  refused: { model: string; params: string[] }[];
  switches: (ModelSwitch & { label: string })[];
}

function taskStatus(task: AiTask): TaskStatus {
  const [model = '', ...others] = modelsFor(task);
  const served = servedModel(task);
  return {
    task,
    label: TASK_WORDS[task],
    model,
    modelWords: modelWords(model),
    inLine: others.map(modelWords),
    servedBy: served && modelWords(served),
  };
}

export function doorStatus(): DoorStatus {
  const { network, available, gone, refused, switches } = doorState();
  return {
    source: network && Object.keys(network.tasks).length > 0 ? 'tolvik' : 'built-in',
    version: network?.version ?? null,
    updatedAt: network?.updatedAt ?? null,
    updatedBy: network?.updatedBy ?? null,
    tasks: AI_TASKS.map(taskStatus),
    check: { at: available.checkedAt, ok: available.ok, error: available.error, models: available.ids.length },
    gone: Object.entries(gone)
      .filter(([model]) => isGone(model))
      .map(([model, at]) => ({ model: modelWords(model), at })),
    refused: Object.keys(refused)
      .map((model) => ({ model: modelWords(model), params: refusedParams(model) }))
      .filter(({ params }) => params.length > 0),
    switches: switches.map((change) => ({
      ...change,
      label: TASK_WORDS[change.task],
      from: modelWords(change.from),
      to: modelWords(change.to),
    })),
  };
}
