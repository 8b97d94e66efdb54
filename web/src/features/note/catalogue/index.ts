export { signedInDoctorId } from './call'
export { drugDetailsVersion, getDrugDetails, requestDrugDetails, subscribeDrugDetails } from './drug-details'
export { fetchProperties, searchDrugsAndLabs, searchLabTests } from './medical-database'
export {
  searchAllergens,
  searchDiagnosisCatalogue,
  searchDiagnosisTerms,
  searchDrugAllergens,
  searchFindings,
  searchLabInvestigations,
  searchLabResults,
  searchMedicines,
  searchProcedureNames,
  searchProceduresForDoctor,
  searchReferralDoctors,
  searchSymptomTerms,
  type ColumnSearch,
  type SearchResult,
  type TermSearch,
} from './searches'
export { suggestFromMemory } from './voice-suggestions'
