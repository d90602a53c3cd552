import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { RealtimeNewsPanel } from '../../ai-panels';
import { useStore } from '../../foundation/store';
import { useDesk } from '../desk/desk';
import {
  changeNewsPublisher,
  connectNewsXLogin,
  fetchRealtimeNewsFeed,
  saveNewsSetup,
} from '../news/news-feed';

export function News() {
  const desk = useDesk();
  const navigate = useNavigate();
  const news = useStore(desk.news, (state) => state);
  const { selectedPublisherId } = news;
  useEffect(() => void fetchRealtimeNewsFeed(desk), [desk, selectedPublisherId]);
  return (
    <RealtimeNewsPanel
      items={news.items}
      loading={news.isLoading}
      refreshing={news.isRefreshing}
      errorCode={news.errorCode}
      errorReason={news.errorReason}
      brief={news.brief}
      setup={news.setup}
      setupBusy={news.isSetupBusy}
      publisherOptions={news.publishers}
      selectedPublisherId={selectedPublisherId}
      onPublisherChange={(id) => changeNewsPublisher(desk, id)}
      onRefresh={() => void fetchRealtimeNewsFeed(desk, { runFetcher: true })}
      onSetupSave={(handles) => void saveNewsSetup(desk, handles)}
      onSetupConnect={(handles) => void connectNewsXLogin(desk, handles)}
      onOpenSettings={() => void navigate('/settings#news')}
    />
  );
}
