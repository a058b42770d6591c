import { quoteWord } from '@system/shells.ts'
import { namedScripts, type ScriptSource, type SourceFolder } from './script-source.ts'
import { readTomlTables, tomlText } from './toml-tables.ts'

/** Returns the command that runs a program in the project's own environment. */
function findRunner(folder: SourceFolder, tools: ReadonlySet<string>): string {
  const { names } = folder
  if (names.has('uv.lock')) return 'uv run'
  if (names.has('poetry.lock') || tools.has('poetry')) return 'poetry run'
  if (names.has('pdm.lock') || tools.has('pdm')) return 'pdm run'
  if (tools.has('hatch')) return 'hatch run'
  return folder.above ? findRunner(folder.above, tools) : ''
}

export const pythonScripts: ScriptSource = {
  type: 'python',
  files: ['pyproject.toml'],
  read(text, folder) {
    const tables = readTomlTables(text)
    const tools = new Set(tables.flatMap(({ name }) => /^tool\.([^.]+)/.exec(name)?.[1] ?? []))
    const runner = findRunner(folder, tools)
    const run = (program: string) => `${runner} ${program}`.trim()

    /** Returns the names in a table, whether they stand for values or for tables of their own. */
    function names(table: string): string[] {
      const found = tables.flatMap(({ name, values }) => {
        if (name === table) return [...values.keys()]
        return name.startsWith(`${table}.`) ? [name.slice(table.length + 1).split('.')[0]!] : []
      })
      return [...new Set(found)].filter(name => !name.startsWith('_'))
    }
    const environments = names('tool.hatch.envs')
    const project =
      tables.find(({ name }) => name === 'project') ?? tables.find(({ name }) => name === 'tool.poetry')
    return {
      label: tomlText(project?.values.get('name')),
      scripts: [
        ...[...names('project.scripts'), ...names('tool.poetry.scripts')].map(name => ({
          name,
          command: run(quoteWord(name)),
        })),
        ...namedScripts(run('poe'), names('tool.poe.tasks')),
        ...namedScripts(run('task'), names('tool.taskipy.tasks')),
        ...namedScripts('pdm run', names('tool.pdm.scripts')),
        ...environments.flatMap(environment =>
          namedScripts(
            'hatch run',
            names(`tool.hatch.envs.${environment}.scripts`).map(name =>
              environment === 'default' ? name : `${environment}:${name}`,
            ),
          ),
        ),
      ],
    }
  },
}
