import { spawn } from 'node:child_process';

export interface Step {
  name: string;
  command: string;
  /** Shows the output while the step runs; otherwise only a failing step's output is printed. */
  live?: boolean;
}

export interface StepResult {
  name: string;
  passed: boolean;
  seconds: number;
}

/** Runs one step and prints a line that tells how it went. */
export async function runStep({ name, command, live }: Step): Promise<StepResult> {
  const started = performance.now();
  let output = '';
  const passed = await new Promise<boolean>(resolve => {
    // On Windows only a shell starts the tools that packages install.
    const child = spawn(command, { stdio: live ? 'inherit' : ['ignore', 'pipe', 'pipe'], shell: true });
    child.stdout?.on('data', chunk => (output += chunk));
    child.stderr?.on('data', chunk => (output += chunk));
    child.on('error', error => {
      output += error.message;
      resolve(false);
    });
    child.on('close', code => resolve(code === 0));
  });
  const seconds = (performance.now() - started) / 1000;
  if (!passed && output) console.log(output.trimEnd());
  console.log(`${passed ? 'passed' : 'FAILED'}  ${name}  ${seconds.toFixed(1)} s`);
  return { name, passed, seconds };
}

const types = (name: string, project: string): Step => ({
  name,
  command: `tsc -p ${project} --pretty`,
});

/** What tells in seconds whether a change is sound. */
export const STATIC_CHECKS: Step[] = [
  types('types of the engine', 'packages'),
  types('types of the page', 'src/ui'),
  types('types of the host, the tests and the scripts', '.'),
  { name: 'format and lint', command: 'biome check --colors=force --error-on-warnings .' },
];
