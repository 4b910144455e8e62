/** The process in which one benchmark runs. It sends its figures to the runner. */
import type { Benchmark } from './measure';

const [name, folder = ''] = process.argv.slice(2);
const { run }: { run: Benchmark } = await import(`../${name}.ts`);
const figures = await run(folder);
process.send?.(figures, () => process.exit(0));
