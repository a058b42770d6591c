/**
 * Holds loose protocol records and small functions that rename, drop or regroup their fields, from
 * the newer draft's form to the older one. A value that isn't an array counts as an empty list.
 */
export type Fields = Record<string, unknown>
export const listOf = (value: unknown): Fields[] => (Array.isArray(value) ? (value as Fields[]) : [])
export const without = ({ ...fields }: Fields, ...names: string[]): Fields => {
  for (const name of names) delete fields[name]
  return fields
}

export const toOldOptions = (options: unknown): Fields[] =>
  listOf(options).map(({ configId, ...option }) => ({
    ...option,
    id: configId,
    ...(option.options !== undefined && {
      options: listOf(option.options).map(({ groupId, ...entry }) =>
        groupId === undefined ? entry : { ...entry, group: groupId },
      ),
    }),
  }))
export const toOldCommands = (commands: unknown): Fields[] =>
  listOf(commands).filter(({ type }) => type === 'command')
/**
 * The list of variables becomes an object: [{ name: 'A', value: '1' }] gives { A: '1' }, and the
 * last of equal names wins.
 */
export const toOldMethods = (methods: unknown): Fields[] =>
  listOf(methods).map(({ env, methodId, ...method }) => ({
    ...method,
    id: methodId,
    ...(env !== undefined && {
      env: Object.fromEntries(listOf(env).map(({ name, value }) => [String(name), value])),
    }),
  }))
