import { useTranslation } from 'react-i18next'

import { PageFrame } from '../page/PageFrame'
import { listPages } from '../tabs/pages'
import { LAUNCHPAD_ROUTE_PATH } from '../tabs/tabList'
import { useTabNavigate } from '../tabs/useRoute'

/** All places, for a tab that shows nothing yet. */
export function LaunchpadPage() {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  return (
    <PageFrame className="flex items-center justify-center">
      <ul className="flex flex-wrap justify-center gap-x-4 gap-y-6 p-6">
        {listPages()
          .filter(({ path }) => path !== LAUNCHPAD_ROUTE_PATH)
          .map(({ path, titleKey, icon: Icon }) => (
            <li key={path}>
              <button
                type="button"
                className="group flex w-28 flex-col items-center gap-2.5 rounded-lg text-sm"
                onClick={() => navigate(path)}
              >
                <span className="flex size-14 items-center justify-center rounded-2xl border bg-raised shadow-xs transition-colors group-hover:bg-raised-hover">
                  <Icon aria-hidden size={22} strokeWidth={1.6} />
                </span>
                {t(titleKey)}
              </button>
            </li>
          ))}
      </ul>
    </PageFrame>
  )
}
