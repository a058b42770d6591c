/** Rejects with the message if the call takes longer. */
export async function withTimeLimit<T>(call: Promise<T>, ms: number, message: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), ms)
  })
  return Promise.race([call, tooLate]).finally(() => clearTimeout(timer))
}
