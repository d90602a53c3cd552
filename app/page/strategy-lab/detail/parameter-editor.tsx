import { Check, SlidersHorizontal } from 'lucide-react';
import { useState } from 'react';
import type { PythonStrategyMeta } from '../../../shared/python-strategies';
import { useI18n } from '../../foundation/i18n';
import { Button, classNames, TextField } from '../../foundation/ui';
import { editableParamKeys } from './strategy-params';
import type { StrategyEditor } from './use-strategy-editor';

export function ParameterEditor({
  strategy: { params },
  editor,
}: {
  strategy: PythonStrategyMeta;
  editor: StrategyEditor;
}) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button
        className={classNames('self-start', isOpen && 'text-accent!')}
        icon={<SlidersHorizontal size={14} />}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('strategyLab.detail.params')}
      </Button>
      {isOpen && (
        <div className="flex flex-col gap-3 rounded-md border border-line p-4">
          <div dir="ltr" lang="en" className="grid grid-cols-2 gap-3 sm:grid-cols-4">
            <TextField
              label={t('strategyLab.symbolLabel')}
              value={editor.symbolText}
              onChange={editor.editSymbol}
            />
            {editableParamKeys(params).map((key) => (
              <TextField
                key={key}
                label={<span className="font-mono break-all">{key}</span>}
                inputMode={typeof params[key] === 'number' ? 'decimal' : undefined}
                value={editor.edits.get(key) ?? String(params[key])}
                onChange={(text) => editor.editParam(key, text)}
              />
            ))}
          </div>
          <div className="flex items-center gap-3">
            <Button
              tone="primary"
              disabled={editor.isSaving}
              onClick={() => void editor.saveStrategyParams()}
            >
              {t(
                editor.isSaving
                  ? 'strategyLab.detail.paramsSaving'
                  : 'strategyLab.detail.paramsSave',
              )}
            </Button>
            {editor.isSaved && (
              <span role="status" className="flex items-center gap-1 text-sm text-gain">
                <Check size={14} aria-hidden />
                {t('strategyLab.detail.paramsSaved')}
              </span>
            )}
          </div>
        </div>
      )}
    </>
  );
}
