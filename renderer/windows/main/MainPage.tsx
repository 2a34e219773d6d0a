/** The first page takes this place. */
export function MainPage() {
  return <h1 className="p-6 text-xl">Vorelith</h1>
}
