import type { Backend } from '../service.ts'

type Texts = Readonly<Record<string, string>>

/** Unsent texts that all pages write together, each under its key. */
export function createSharedTexts(
  { database: { documents } }: Pick<Backend, 'database'>,
  place: readonly [folder: string, name: string],
  {
    fromPages,
    tell,
  }: {
    /** Each page had its own before. */
    fromPages: (page: Readonly<Record<string, unknown>>) => Texts
    tell: (change: { key: string; text: string }) => void
  },
) {
  const list = (): Texts =>
    documents.get<Texts>(...place) ??
    Object.assign({}, ...documents.list<Record<string, unknown>>('ui').map(fromPages).reverse())
  return {
    list,
    /** Answers what stands there if that isn't what it was written over. */
    update: ({ key, text, over }: Record<'key' | 'text' | 'over', string>): string | null => {
      const { [key]: stands = '', ...others } = list()
      if (stands === text) return null
      if (stands !== over) return stands
      documents.put(...place, text ? { ...others, [key]: text } : others)
      tell({ key, text })
      return null
    },
  }
}
