/*
 * Gives phones the chat of a project: reading, sending, cancelling, clearing and managing
 * conversations. Each operation hands its checked parameters to the chat service. Sending also
 * ties the message to the phone that sent it, and cancelling first checks that the message belongs
 * to the project.
 */
import { ServiceError } from '../../base/errors.ts'
import { getChatMessage } from '../../db/chatMessages.ts'
import { chat } from '../../services/chat.ts'
import { id, object, optional, pictures, string } from '../validation.ts'
import { setChatOrigin } from '../watches.ts'
import { mutation, type Operations, project, query } from './operation.ts'

/**
 * Without a conversationId the service gets undefined for it; deleting a conversation doesn't use
 * this shape and requires the id.
 */
const conversation = object({ ...project, conversationId: optional(id) })

export const chatOperations: Operations = {
  'chat.history': query(conversation, ({ projectId, conversationId }) => chat.history(projectId, conversationId)),
  'chat.conversations': query(object(project), ({ projectId }) => chat.conversations(projectId)),

  'chat.createConversation': mutation(object({ ...project, title: optional(string(120)) }), ({ projectId, title }) =>
    chat.createConversation(projectId, title),
  ),
  'chat.deleteConversation': mutation(object({ ...project, conversationId: id }), ({ projectId, conversationId }) =>
    chat.deleteConversation(projectId, conversationId),
  ),
  'chat.send': mutation(
    object({ ...project, content: string(32_000), images: optional(pictures), conversationId: optional(id) }),
    async ({ projectId, content, conversationId }, device, images) => {
      // The pictures come from the third argument, since the images in the parameters only name
      // them.
      const snapshot = await chat.send(projectId, content, images, conversationId)
      // The id is known only once the send has resolved, and a snapshot without an active message
      // has nothing to tie to the phone.
      if (snapshot.activeMessageId !== null) setChatOrigin(snapshot.activeMessageId, device.id)
      return snapshot
    },
  ),
  'chat.cancel': mutation(
    object({ ...project, messageId: id }),
    ({ projectId, messageId }) => chat.cancel(projectId, messageId),
    ({ projectId, messageId }) => {
      // A message that doesn't exist fails this comparison too, as undefined never equals a
      // project id.
      if (getChatMessage(messageId)?.projectId === projectId) return
      throw new ServiceError('not_found', 'Message not found in this project.')
    },
  ),
  'chat.clear': mutation(conversation, ({ projectId, conversationId }) => chat.clear(projectId, conversationId)),
}
