/** For each fault of a name that git refuses: its pattern and the end of the sentence that names it. */
const FAULTS: readonly (readonly [RegExp, (found: string) => string])[] = [
  [/\s/, () => 'contain a space'],
  [/[\u0000-\u001f\u007f]/, () => 'contain such a sign'],
  [/[~^:?*[\\]|\.\.|@\{|\/\//, found => `contain “${found}”`],
  [/^[-/.]/, found => `begin with “${found}”`],
  [/\/\./, () => 'have a part that begins with “.”'],
  [/\.lock\//, () => 'have a part that ends with “.lock”'],
  [/(?:\.lock|[./])$/, found => `end with “${found}”`],
  [/^(?:@|HEAD)$/, found => `be “${found}”`],
]
/** Why git would refuse the name; null if it accepts it. */
export function findNameFault(name: string, of: 'branch' | 'tag'): string | null {
  for (const [pattern, tell] of FAULTS) {
    const [found] = pattern.exec(name) ?? []
    if (found !== undefined) return `The name of a ${of} can't ${tell(found)}.`
  }
  return null
}

/** The short name of a local branch; null for a remote-tracking ref or an empty text. */
export function normalizeLocalBranchName(text: string | null | undefined): string | null {
  const name = text?.trim()
  return !name || /^(refs\/)?remotes\//.test(name) ? null : name.replace(/^refs\/heads\//, '')
}
