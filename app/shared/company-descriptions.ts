export interface CompanyDescriptionRecord {
  symbol: string;
  description: string;
  generatedAt: string;
}

/** The reply of GET `/api/ai/company-description/:symbol`. */
export interface CompanyDescriptionReply extends CompanyDescriptionRecord {
  success: true;
  fromCache: boolean;
}
