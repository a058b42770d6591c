/*
 * Collects the scripts that several Python tools declare in one `pyproject.toml`. Entry points and
 * the tasks of poe and taskipy are started through the runner found for the project, while pdm and
 * hatch scripts use their own tool. Names with a leading underscore are left out.
 */
import { quoteWord } from '@system/shells.ts'
import { nameIn, readToml, tableAt } from './read-toml.ts'
import { namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'

/** Returns the command that runs a program in the project's own environment. */
function findRunner(folder: SourceFolder, tools: ReadonlySet<string>): string {
  const { names } = folder
  // The order matters: a lock file for uv wins over a table for another tool in the same folder.
  if (names.has('uv.lock')) return 'uv run'
  if (names.has('poetry.lock') || tools.has('poetry')) return 'poetry run'
  if (names.has('pdm.lock') || tools.has('pdm')) return 'pdm run'
  if (tools.has('hatch')) return 'hatch run'
  // The tables in `tools` were already tested at the first step, so folders further up can only
  // add a lock file.
  return folder.above ? findRunner(folder.above, tools) : ''
}

export const pythonScripts: ScriptSource = {
  type: 'python',
  files: ['pyproject.toml'],
  read(text, folder) {
    const file = readToml(text)
    const runner = findRunner(folder, new Set(Object.keys(tableAt(file, 'tool'))))
    // Trimming matters if no runner was found: `poe` stays `poe` without a leading space, and
    // otherwise becomes, say, `uv run poe`.
    const run = (program: string) => `${runner} ${program}`.trim()
    const names = (...keys: string[]) =>
      Object.keys(tableAt(file, ...keys)).filter(name => !name.startsWith('_'))
    return {
      label: nameIn(tableAt(file, 'project')) ?? nameIn(tableAt(file, 'tool', 'poetry')),
      scripts: [
        ...[...names('project', 'scripts'), ...names('tool', 'poetry', 'scripts')].map(name => ({
          name,
          command: run(quoteWord(name)),
        })),
        ...namedScripts(run('poe'), names('tool', 'poe', 'tasks')),
        ...namedScripts(run('task'), names('tool', 'taskipy', 'tasks')),
        ...namedScripts('pdm run', names('tool', 'pdm', 'scripts')),
        ...names('tool', 'hatch', 'envs').flatMap(environment =>
          namedScripts(
            'hatch run',
            names('tool', 'hatch', 'envs', environment, 'scripts').map(name =>
              environment === 'default' ? name : `${environment}:${name}`,
            ),
          ),
        ),
      ],
    }
  },
}
