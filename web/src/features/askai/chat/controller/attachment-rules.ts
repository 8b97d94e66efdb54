/*
 * Decides which files may be attached and words the refusal shown to the doctor. The checks go
 * from one file, to the files of one message, to the whole chat; each returns null when the files
 * pass, so callers can chain them with ??. Nothing is remembered here: the caller supplies the
 * number already sent.
 */
import type { SentFile } from '../../binding'
import type { AttachmentChip } from '../../panel/chrome/file-chips'

/**
 * Serves both as the file picker's filter and as the check on what was picked, so the two cannot
 * drift apart.
 */
export const ASK_AI_ATTACHMENT_TYPES = ['application/pdf', 'image/jpeg', 'image/jpg', 'image/png']

const MB = 1024 * 1024
const MAX_FILE_MB = 2
const MAX_MESSAGE_MB = 10
const MAX_FILES_PER_MESSAGE = 2
const MAX_FILES_PER_CHAT = 5

export interface AttachmentProblem {
  title: string
  description: string
}

export function attachmentKind({ type, name }: Pick<SentFile, 'type' | 'name'>): AttachmentChip['kind'] {
  // The name is a second way to spot a PDF: a file called scan.PDF with an empty type still counts
  // as one.
  if (type === 'application/pdf' || /\.pdf$/i.test(name)) return 'pdf'
  return type.startsWith('image/') ? 'image' : 'file'
}

export const toChip = (id: string, file: SentFile): AttachmentChip => ({
  id,
  name: file.name || 'Attachment',
  kind: attachmentKind(file),
  canPreview: file instanceof Blob,
})

export function checkAttachmentFile({ name, type, size }: SentFile): AttachmentProblem | null {
  if (!ASK_AI_ATTACHMENT_TYPES.includes(type))
    return {
      title: `File type not supported: ${name}`,
      description: 'Only PDF, images (JPG, JPEG, PNG) are allowed.',
    }
  // The limit itself is allowed: a file of exactly 2 * 1024 * 1024 = 2097152 bytes passes.
  if (size <= MAX_FILE_MB * MB) return null
  return {
    title: `File size limit of ${MAX_FILE_MB}MB exceeded`,
    description: 'Please reduce the size of the file or try again with a smaller file',
  }
}

/**
 * Expects all files of the message, those already attached included. An empty list passes.
 */
export function checkAttachmentBatch(files: SentFile[]): AttachmentProblem | null {
  if (files.length > MAX_FILES_PER_MESSAGE)
    return {
      title: `You can only upload up to ${MAX_FILES_PER_MESSAGE} files at a time`,
      description: 'Please remove some files and try again.',
    }
  if (files.reduce((sum, { size }) => sum + size, 0) <= MAX_MESSAGE_MB * MB) return null
  return {
    title: `Total file size limit of ${MAX_MESSAGE_MB} MB exceeded`,
    description: 'Please reduce the size of the files or try again with less files',
  }
}

export function checkChatAllowance(count: number, alreadySent: number): AttachmentProblem | null {
  // With 4 files sent, 1 is left: adding 2 is refused with 'You have 1 file upload left'. With 5
  // sent, a count of 0 still passes, so a message without files is not held up.
  const left = MAX_FILES_PER_CHAT - alreadySent
  if (count <= left) return null
  const s = left === 1 ? '' : 's'
  return {
    title: `You can only upload up to ${MAX_FILES_PER_CHAT} files per session`,
    description: left > 0 ? `You have ${left} file${s} upload${s} left` : 'Maximum file upload limit reached',
  }
}
