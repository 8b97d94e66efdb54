import type { ClientToolsPayload } from '../client-tools'
import { MessageError } from '../errors'
import {
  createEnvelope,
  SOCKET_CONTENT_TYPES,
  SOCKET_EVENTS,
  type AgentEnvelope,
  type SocketContentType,
} from '../protocol/envelope'
import type { AudioChunk } from '../voice/audio-manager'
import { MAX_FILES_PER_MESSAGE, type Filemanager } from './file-manager'

/** A user message. Files take precedence over text, and text over audio. */
export interface OutgoingMessage {
  message?: string
  files?: File[]
  audio?: Pick<AudioChunk, 'audio' | 'format'>
  /** The user declined a tool call, or wrote while one was open. */
  tool_declined?: boolean
  tool_id?: string
  tool_result?: Record<string, unknown>
  /** Seeds the conversation, for instance with the greeting that the user saw. */
  initial_prompts?: { role: string; text: string }[]
}

export interface ChatSendRequest extends OutgoingMessage {
  /** The ids of the upload targets that received a file. */
  urls?: string[]
  client_tools?: ClientToolsPayload
}

const chat = (ct: SocketContentType, data: object) => createEnvelope(SOCKET_EVENTS.CHAT, data, ct)

/**
 * With files, the envelope only announces them; the file manager holds the files and the text until the
 * upload.
 */
export function buildChatEnvelope(request: ChatSendRequest, fileManager: () => Filemanager): AgentEnvelope {
  const { message, files = [], urls = [], audio, client_tools } = request
  // Undefined is omitted from the JSON
  const tool_declined = request.tool_declined || undefined
  const tool_id = request.tool_id || undefined
  const tool_result = Object.keys(request.tool_result ?? {}).length > 0 ? request.tool_result : undefined
  const initial_prompts = request.initial_prompts?.length ? request.initial_prompts : undefined
  const toolState = { tool_declined, tool_result, client_tools }
  const context = { stage: 'sendSocketChatMessage' }

  if (files.length > MAX_FILES_PER_MESSAGE)
    throw new MessageError(`Maximum ${MAX_FILES_PER_MESSAGE} files are allowed to be sent at a time`, {
      context,
    })
  if (files.length > 0) {
    fileManager().setFilesForUpload(files, message)
    const { formats, sizes } = fileManager().getPendingFileState()
    return chat(SOCKET_CONTENT_TYPES.FILE, { extensions: formats, file_sizes: sizes, ...toolState })
  }
  if (urls.length > 0)
    return chat(SOCKET_CONTENT_TYPES.FILE, { urls, text: message || undefined, tool_declined, tool_result })
  if (message)
    return chat(SOCKET_CONTENT_TYPES.TEXT, { text: message, tool_id, initial_prompts, ...toolState })
  if (audio?.audio && audio.format)
    return chat(SOCKET_CONTENT_TYPES.AUDIO, { audio: audio.audio, format: audio.format, ...toolState })
  if (tool_result) return chat(SOCKET_CONTENT_TYPES.TEXT, { text: '', tool_id, tool_result, client_tools })
  throw new MessageError('No message to send', { context })
}
