import type { Backend } from '../service.ts'

type Texts = Readonly<Record<string, string>>

/** Unsent texts that all pages share, by key. */
export function createSharedTexts(
  backend: Pick<Backend, 'database'>,
  place: readonly [folder: string, name: string],
  {
    fromPages,
    tell,
  }: {
    /** Reads the texts that earlier versions stored for each page. */
    fromPages: (page: Readonly<Record<string, unknown>>) => Texts
    tell: (change: { key: string; text: string }) => void
  },
) {
  // Read on demand, because the database may need a repair before that.
  const list = (): Texts => {
    const { documents } = backend.database
    const pages = () => documents.list<Record<string, unknown>>('ui').map(fromPages).reverse()
    return documents.get<Texts>(...place) ?? Object.assign({}, ...pages())
  }
  return {
    list,
    /** Returns the current text if it differs from `over`, and then changes nothing. */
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
