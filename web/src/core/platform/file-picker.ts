/*
 * Lets the user choose files in the host's dialog, or through a temporary file input if there is
 * none. Both ways produce `File` objects.
 */
import { hostMember } from './bridge'

interface PickOptions {
  /** Same format as a file input's `accept` attribute: "audio/*", ".pdf,.png". */
  accept?: string
  multiple?: boolean
}

export interface FilePickerAdapter {
  /** The chosen files; an empty list when the user chose none. */
  pickFiles(options?: PickOptions): Promise<File[]>
}

export const filePicker: FilePickerAdapter = {
  async pickFiles({ accept, multiple } = {}) {
    const openFile = hostMember('fileApi', 'openFile')
    if (!openFile) return chooseInBrowser(accept, multiple)
    // One audio entry decides for the whole list: ".pdf,.MP3" gives 'audio', while ".pdf" or no
    // `accept` gives 'document'.
    const type = /audio|\.mp3|\.wav|\.m4a/i.test(accept ?? '') ? 'audio' : 'document'
    const request = { type, accept, multiple } as const
    const files = await openFile(request)
    // A null or undefined answer counts as no choice.
    return (files ?? []).map((file) => new File([new Uint8Array(file.data)], file.name, { type: file.type }))
  },
}

function chooseInBrowser(accept = '', multiple = false): Promise<File[]> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = accept
  input.multiple = multiple
  return new Promise((resolve) => {
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [])), { once: true })
    // Without this, closing the dialog would leave the promise pending forever.
    input.addEventListener('cancel', () => resolve([]), { once: true })
    input.click()
  })
}
