import { toSettingsEnvironment } from './git-settings.ts'
import { runGit } from './run-git.ts'

/**
 * Returns an environment in which git stores whole files that one-way filters would shorten. Such a filter leaves something out
 * when git stores a file, for example a notebook's outputs, and no checkout brings it back.
 */
export async function withoutOneWayFilters(root: string): Promise<Record<string, string>> {
  const read = ['config', '-z', '--get-regexp', String.raw`^filter\..+\.(clean|process|smudge)$`]
  const filters = new Map<string, Record<string, string>>()
  for (const entry of (await runGit(root, read, { goodCodes: [1] })).split('\0')) {
    const [, name, part, command] = /^filter\.(.+)\.(\w+)\n(.*)$/s.exec(entry) ?? []
    if (name && part) filters.set(name, { ...filters.get(name), [part]: command! })
  }
  const oneWay = [...filters].filter(
    ([, { clean, process, smudge = 'cat' }]) => clean && !process && /^(cat)?$/.test(smudge),
  )
  return toSettingsEnvironment(
    oneWay.flatMap(([name]) => [
      [`filter.${name}.clean`, ''],
      [`filter.${name}.required`, 'false'],
    ]),
  )
}
