/*
 * Renders the screen links and the collapsible side rail that holds them on wide windows.
 * `NavigationRail` owns the collapsed state and passes it down, while `NavigationList` keeps none
 * and can therefore also serve the drawer, which leaves it expanded. The router marks the current
 * link, and both the link's classes and the icon's accent colour follow from that.
 */
import { PanelLeftClose, PanelLeftOpen } from 'lucide-react';
import { useState } from 'react';
import { NavLink } from 'react-router';
import { useI18n } from '../i18n';
import { classNames, IconButton } from '../ui';
import { navigationEntries } from './navigation-entries';

/** The links to the screens. When collapsed, it shows only icons. */
export function NavigationList({ collapsed = false }: { collapsed?: boolean }) {
  // When collapsed, the name stays in the page for screen readers and becomes the tooltip, so an
  // icon is never the sole label.
  const { t } = useI18n();
  return (
    <ul className="space-y-1">
      {navigationEntries.map(({ path, name, icon: Icon }) => (
        <li key={path}>
          <NavLink
            to={path}
            title={collapsed ? t(name) : undefined}
            className={({ isActive }) =>
              classNames(
                'group flex h-10 items-center gap-3 rounded-sm font-medium whitespace-nowrap transition-colors focus-visible:-outline-offset-2',
                collapsed ? 'justify-center' : 'px-3',
                isActive ? 'bg-white/6 text-ink' : 'text-muted hover:bg-white/3 hover:text-soft',
              )
            }
          >
            <Icon
              size={collapsed ? 20 : 18}
              aria-hidden
              className="shrink-0 group-aria-[current]:text-accent"
            />
            <span className={collapsed ? 'sr-only' : 'lang-text truncate'}>{t(name)}</span>
          </NavLink>
        </li>
      ))}
    </ul>
  );
}

/** The navigation of a wide window, at the left of every screen. */
export function NavigationRail() {
  const { t } = useI18n();
  // Starts as icons only. Below the `lg` width the rail is hidden by CSS, not unmounted, so
  // narrowing the window doesn't reset the choice.
  const [collapsed, setCollapsed] = useState(true);
  // The icon shows what a click will do, not the present state.
  const Toggle = collapsed ? PanelLeftOpen : PanelLeftClose;
  return (
    <nav
      aria-label={t('layout.navigation')}
      className={classNames(
        'hidden shrink-0 overflow-y-auto border-e border-line bg-bar p-2 lg:block',
        collapsed ? 'w-14' : 'w-52',
      )}
    >
      <div
        className={classNames(
          'mb-2 flex h-8 items-center',
          collapsed ? 'justify-center' : 'justify-between ps-3',
        )}
      >
        {!collapsed && (
          <span className="lang-text text-sm text-muted">{t('layout.navigation')}</span>
        )}
        <IconButton
          label={t(collapsed ? 'layout.expandNavigation' : 'layout.collapseNavigation')}
          aria-expanded={!collapsed}
          onClick={() => setCollapsed(!collapsed)}
        >
          <Toggle size={18} />
        </IconButton>
      </div>
      <NavigationList collapsed={collapsed} />
    </nav>
  );
}
