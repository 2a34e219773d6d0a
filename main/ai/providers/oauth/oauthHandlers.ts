import type { HandlersOf } from '@shared/ipc/define'
import type { oauthRoutes } from '@shared/ipc/oauth'

import { application } from '../../../core/application'
import { getAccountPages, readSignInAnswer } from './accountPages'

const service = () => application.get('OAuthRuntimeService')

export const oauthHandlers: HandlersOf<typeof oauthRoutes> = {
  'oauth.sign_in': ({ providerId }, { senderId }) => service().signIn(providerId, senderId),
  'oauth.cancel_sign_in': ({ providerId }) => service().cancelSignIn(providerId),
  'oauth.start_deep_link_flow': ({ providerId }, { senderId }) =>
    service().startDeepLinkFlow(senderId, providerId),
  'oauth.logout': ({ providerId }) => service().logout(providerId),
  'oauth.get_registration': ({ providerId }) => service().getRegistration(providerId),
  'oauth.get_account_pages': ({ providerId, language }) => getAccountPages(providerId, language),
  'oauth.read_answer': readSignInAnswer,
}
