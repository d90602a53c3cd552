import { useState, type ReactNode } from 'react';
import type { DesktopBridge } from '../../shared/desktop-bridge';
import { LogoMark, Wordmark } from '../foundation/brand/logo';
import {
  Badge,
  classNames,
  SelectField,
  StatusDot,
  Toast,
  ToastStack,
  type Tone,
} from '../foundation/ui';
import { DayLine } from './day-line';
import { useLanguage } from './language';
import type { Language } from './texts';
import { useServerHealth, type ServerHealth } from './use-server-health';

const stateTones: Record<ServerHealth['state'], Tone> = {
  checking: 'info',
  online: 'accent',
  lost: 'loss',
};

const languages: { value: Language; label: string }[] = [
  { value: 'en', label: 'EN' },
  { value: 'he', label: 'HE' },
];

/** Room for the window's own buttons, which the desktop app lays over the header. */
function headerPadding(): string {
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  if (!nimbrelShell?.customTitleBar) return 'px-4';
  return nimbrelShell.platform === 'darwin' ? 'pr-4 pl-[78px]' : 'pr-[140px] pl-4';
}

function Readiness({
  title,
  badge,
  children,
}: {
  title: string;
  badge: ReactNode;
  children: ReactNode;
}) {
  return (
    <li className="lang-text flex flex-col gap-1.5 bg-card p-4">
      <div className="flex items-center justify-between gap-3">
        <h2 className="font-semibold">{title}</h2>
        {badge}
      </div>
      <p className="text-sm text-muted">{children}</p>
    </li>
  );
}

export function AppRoot() {
  const { language, choose, texts } = useLanguage();
  const { state, answerMs } = useServerHealth();
  const [wasLost, setWasLost] = useState(false);
  if (state === 'lost' && !wasLost) setWasLost(true);

  return (
    <div className="flex h-dvh flex-col">
      <header
        className={classNames(
          'window-bar flex h-header shrink-0 items-center gap-3 border-b border-line bg-bar',
          headerPadding(),
        )}
      >
        <LogoMark />
        <Wordmark />
        <div className="ms-auto flex items-center gap-5">
          <p role="status" className="flex items-center gap-2.5 text-sm text-soft">
            <StatusDot tone={stateTones[state]} live={state === 'online'} />
            <span className="lang-text">
              {texts.server}: {texts.serverStates[state]}
            </span>
          </p>
          <SelectField
            label={texts.language}
            labelHidden
            title={texts.language}
            value={language}
            onChange={(value) => choose(value === 'he' ? 'he' : 'en')}
            options={languages}
            className="w-18"
          />
        </div>
      </header>
      <main className="chart-paper flex-1 overflow-y-auto">
        <div className="mx-auto flex min-h-full max-w-3xl flex-col justify-center gap-12 px-8 py-12">
          <div>
            <h1 className="lang-text text-3xl font-semibold tracking-tight">{texts.welcome}</h1>
            <p className="lang-text mt-2 text-lg text-soft">{texts.intro}</p>
          </div>
          <DayLine language={language} texts={texts} />
          <ul className="grid grid-cols-2 gap-px overflow-clip rounded-md border border-line bg-line">
            <Readiness
              title={texts.server}
              badge={
                <Badge tone={stateTones[state]}>
                  {texts.serverStates[state]}
                  {answerMs !== null && (
                    <>
                      {' · '}
                      <span className="figure">{Math.ceil(answerMs)} ms</span>
                    </>
                  )}
                </Badge>
              }
            >
              {texts.serverNotes[state]}
            </Readiness>
            <Readiness title={texts.workspace} badge={<Badge>{texts.workspaceState}</Badge>}>
              {texts.workspaceNote}
            </Readiness>
          </ul>
        </div>
      </main>
      <ToastStack label={texts.messages}>
        {wasLost && state === 'online' && (
          <Toast
            tone="gain"
            title={texts.serverBack}
            dismissLabel={texts.dismiss}
            durationMs={5_000}
            onDismiss={() => setWasLost(false)}
          >
            {texts.serverBackNote}
          </Toast>
        )}
      </ToastStack>
    </div>
  );
}
