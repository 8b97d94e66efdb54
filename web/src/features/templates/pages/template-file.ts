export const TEMPLATE_FILE_EXTENSIONS = ['.jpg', '.jpeg', '.pdf', '.txt', '.md', '.csv', '.json']
const MAX_BYTES = 2 * 1024 * 1024

/** Why a template can't be made from this file, or null if it can. */
export function templateFileProblem({ name, size }: { name: string; size: number }): string | null {
  if (!TEMPLATE_FILE_EXTENSIONS.some((extension) => name.toLowerCase().endsWith(extension)))
    return `File type not supported: ${name}`
  return size > MAX_BYTES ? 'File size exceeds 2MB limit' : null
}

export function sizeText(bytes: number): string {
  const power = bytes && Math.floor(Math.log(bytes) / Math.log(1024))
  return `${Number((bytes / 1024 ** power).toFixed(1))} ${['B', 'KB', 'MB'][power]}`
}
