import { randomUUID } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { type BuildOptions, build, type Metafile, type Plugin } from 'esbuild';
import manifest from '../../package.json' with { type: 'json' };

export const ROOT = resolve(import.meta.dirname, '../..');
/** Whatever a run leaves behind goes here, unseen by git. */
export const LOCAL = join(ROOT, '.local');

/** The `core` of a build that runs against the sandbox unattended. */
export const BRISK_CORE = 'testing/window/brisk-main.ts';

const PAGES = join(ROOT, 'src/pages');
/** It comes as one finished file. */
const MAP_WORKER = join(ROOT, 'node_modules/maplibre-gl/dist/maplibre-gl-worker.mjs');
/** Pages for looking at the app's parts. The app itself never opens them. */
const DEVELOPER_PAGES = ['gallery'];

export interface BundleOptions {
  /** Marks the build as an installed app, which takes no development settings and updates itself. */
  packaged?: boolean;
  developerPages?: boolean;
  /** Another entry for the core than `src/main.ts`. */
  core?: string;
  /** The entries of other pages than the app's, by name. */
  pages?: Record<string, string>;
  /** Sets the time of the core and the pages so far ahead, or back when negative. */
  leadMs?: number;
}

const COMMON = { absWorkingDir: ROOT, bundle: true, logLevel: 'error' } satisfies BuildOptions;

/** Every launch reads some six megabytes of code, so it is written without its white space. The maps tell its lines. */
const OF_THE_APP = { ...COMMON, minifyWhitespace: true, sourcemap: true } satisfies BuildOptions;

/** Every chunk of a page begins with it, so it acts only the first time. */
function timeBanner(leadMs = 0): BuildOptions {
  const js = `if (!Date.realNow) { Date.realNow = Date.now; Date.now = () => Date.realNow() + ${leadMs}; }`;
  return leadMs !== 0 ? { banner: { js } } : {};
}

/** Every folder under `src/pages` that has a `main.ts` is a page. */
function appPages(withDeveloperPages: boolean): Record<string, string> {
  const names = readdirSync(PAGES).filter((name) => withDeveloperPages || !DEVELOPER_PAGES.includes(name));
  return Object.fromEntries(
    names.map((name) => [name, join(PAGES, name, 'main.ts')] as const).filter(([, entry]) => existsSync(entry)),
  );
}

/**
 * Every launch waits for the library that drives the browser, so it becomes one file, from its entry without all that
 * finds, downloads and starts browsers. As 200 files it takes five times as long to load.
 */
const BUNDLED = { 'puppeteer-core': 'puppeteer-core/internal/puppeteer-core-browser.js' };

/**
 * The other dependencies stay outside the bundle, so the folder must lie under the project's root. They are named one by
 * one so that an alias which leads nowhere fails the build.
 */
function bundleCore(folder: string, { core = 'src/main.ts', packaged, leadMs }: BundleOptions): Promise<unknown> {
  return build({
    ...OF_THE_APP,
    ...timeBanner(leadMs),
    entryPoints: [{ in: core, out: 'main' }],
    outdir: folder,
    platform: 'node',
    format: 'esm',
    // What `import()` names is a file of its own, read when it is first needed.
    splitting: true,
    external: Object.keys(manifest.dependencies).filter((name) => !(name in BUNDLED)),
    alias: BUNDLED,
    // An installed app carries the key that its updates are checked with, and takes no other from whoever starts it.
    define: packaged ? { 'process.env.TOLVIK_UPDATE_KEY': JSON.stringify(process.env.TOLVIK_UPDATE_KEY ?? '') } : {},
  });
}

/** One of the project's own tools, with all of our code that it runs, as a single file under the project's root. */
export function bundleScript(entry: string, outfile: string): Promise<unknown> {
  const external = Object.keys({ ...manifest.dependencies, ...manifest.devDependencies });
  return build({ ...COMMON, entryPoints: [entry], outfile, platform: 'node', format: 'esm', external });
}

/** Such a tool, made in the folder by whoever first needs it there. Several may at once. */
export async function scriptIn(folder: string, entry: string): Promise<string> {
  const script = join(folder, `${basename(entry, '.ts')}.js`);
  if (!existsSync(script)) {
    const draft = `${script}.${randomUUID()}.js`;
    await bundleScript(entry, draft);
    renameSync(draft, script);
  }
  return script;
}

/** A script that the host runs in a window. Its exports are under the global of its name. */
function bundleHostScript(folder: string, name: string, entry: string): Promise<unknown> {
  return build({
    ...COMMON,
    entryPoints: [entry],
    outfile: join(folder, `${name}.js`),
    format: 'iife',
    globalName: name,
  });
}

/** The chunks that a page's script cannot begin without. */
function chunksOf(outputs: Metafile['outputs'], script: string, found = new Set<string>()): Set<string> {
  for (const { kind, path } of outputs[script]?.imports ?? []) {
    if (kind !== 'import-statement' || found.has(path)) continue;
    found.add(path);
    chunksOf(outputs, path, found);
  }
  return found;
}

/**
 * Files that the same parts of a page use become one chunk, and each part that `import()` loads is another user. So what
 * the main window begins with would fall into over a hundred chunks, each with a request of its own. Here every such part
 * uses all of it, which is there by then in any case.
 */
const ONE_START: Plugin = {
  name: 'one-start',
  setup({ onResolve, onLoad, resolve }) {
    onResolve({ filter: /^[#.]/ }, async ({ kind, path, importer, resolveDir }) => {
      if (kind !== 'dynamic-import') return null;
      const part = await resolve(path, { kind: 'import-statement', importer, resolveDir });
      return { path: part.path, namespace: 'part', errors: part.errors };
    });
    onLoad({ filter: /./, namespace: 'part' }, ({ path }) => ({
      contents: `import '#pages/shell/boot'; export * from ${JSON.stringify(path)};`,
      resolveDir: ROOT,
    }));
  },
};

/** What a page loads with `import()` becomes a chunk of its own. All of a page's styles land in its `main.css`. */
async function bundlePages(folder: string, pages: Record<string, string>, leadMs?: number): Promise<void> {
  const { metafile } = await build({
    ...OF_THE_APP,
    ...timeBanner(leadMs),
    plugins: [ONE_START],
    entryPoints: Object.entries(pages).map(([name, entry]) => ({ in: entry, out: `${name}/main` })),
    outdir: folder,
    format: 'esm',
    splitting: true,
    publicPath: '/',
    metafile: true,
    chunkNames: 'chunks/[name]-[hash]',
    assetNames: 'assets/[name]-[hash]',
    loader: { '.woff': 'file', '.woff2': 'file', '.png': 'file', '.svg': 'file' },
  });
  copyFileSync(join(PAGES, 'icon.svg'), join(folder, 'icon.svg'));
  copyFileSync(MAP_WORKER, join(folder, 'map-worker.js'));
  for (const [name, entry] of Object.entries(pages)) {
    const ownHtml = join(dirname(entry), 'index.html');
    const html = readFileSync(existsSync(ownHtml) ? ownHtml : join(PAGES, 'shell/index.html'), 'utf8');
    const chunks = chunksOf(metafile.outputs, relative(ROOT, join(folder, name, 'main.js')));
    // They are fetched beside the script instead of once it has been read.
    const preloads = [...chunks].map(
      (path) => `<link rel="modulepreload" href="/${relative(folder, join(ROOT, path))}" />`,
    );
    writeFileSync(join(folder, name, 'index.html'), html.replace('</head>', `${preloads.join('')}</head>`));
    // The document links a stylesheet even when the page has no styles.
    writeFileSync(join(folder, name, 'main.css'), '', { flag: 'a' });
  }
}

export async function bundle(folder: string, options: BundleOptions = {}): Promise<void> {
  await Promise.all([
    bundleCore(folder, options),
    bundleHostScript(folder, 'preload', 'src/preload.ts'),
    bundleHostScript(folder, 'dialog', 'src/host/chromium/page/dialog.ts'),
    bundlePages(join(folder, 'pages'), options.pages ?? appPages(options.developerPages ?? false), options.leadMs),
  ]);
  writeFileSync(join(folder, 'build.json'), JSON.stringify({ packaged: options.packaged ?? false }));
}

/** A folder for a build of this process alone, removed when it ends, so that any number of runs can share a checkout. */
export function buildFolder(): string {
  mkdirSync(join(LOCAL, 'builds'), { recursive: true });
  const folder = mkdtempSync(join(LOCAL, 'builds', 'run-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export async function bundleForThisRun(options: BundleOptions = {}): Promise<string> {
  const folder = buildFolder();
  await bundle(folder, options);
  return folder;
}
