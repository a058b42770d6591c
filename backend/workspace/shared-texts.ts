import type { Backend } from '../service.ts'

type Texts = Readonly<Record<string, string>>

/** Unsent texts that all pages write together, each under its key. */
export function createSharedTexts(
  backend: Pick<Backend, 'database'>,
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
  // Not before somebody asks: until then the records may need a repair.
  const list = (): Texts => {
    const { documents } = backend.database
    const pages = () => documents.list<Record<string, unknown>>('ui').map(fromPages).reverse()
    return documents.get<Texts>(...place) ?? Object.assign({}, ...pages())
  }
  return {
    list,
    /** Answers what stands there if that isn't what it was written over. */
    update: ({ key, text, over }: Record<'key' | 'text' | 'over', string>): string | null => {
      const { [key]: stands = '', ...others } = list()
      if (stands === text) return null
      if (stands !== over) return stands
      backend.database.documents.put(...place, text ? { ...others, [key]: text } : others)
      tell({ key, text })
      return null
    },
  }
}
