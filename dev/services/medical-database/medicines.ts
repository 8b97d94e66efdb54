// Generic medicines in their usual forms. Sample data for development, not a formulary.

import { rowsOf, slug } from './entries.ts'

/**
 * Each row holds a generic name and then its products, written as strength and form. A product
 * must end with its form, because the last word is read as such. The habits in suggestions.ts
 * repeat some of these names in full, so a product renamed here must be renamed there too, or the
 * ids no longer match.
 */
const table = `
Aceclofenac | 100 mg Tablet
Acetylcysteine | 600 mg Effervescent Tablet
Aciclovir | 400 mg Tablet | 5% Cream
Albendazole | 400 mg Tablet | 200 mg/5 ml Suspension
Allopurinol | 100 mg Tablet
Alprazolam | 0.25 mg Tablet
Ambroxol | 30 mg/5 ml Syrup
Amitriptyline | 10 mg Tablet | 25 mg Tablet
Amlodipine | 5 mg Tablet | 10 mg Tablet
Amoxicillin | 500 mg Capsule | 250 mg Capsule | 125 mg/5 ml Suspension
Amoxicillin + Clavulanic acid | 625 mg Tablet
Aspirin | 75 mg Tablet
Atenolol | 50 mg Tablet
Atorvastatin | 10 mg Tablet | 20 mg Tablet | 40 mg Tablet
Azithromycin | 500 mg Tablet | 200 mg/5 ml Suspension
Betahistine | 16 mg Tablet
Betamethasone | 0.1% Cream
Bisacodyl | 5 mg Tablet | 10 mg Suppository
Bisoprolol | 5 mg Tablet
Budesonide | 200 mcg Inhaler | 0.5 mg Respule
Calamine | 8% Lotion
Calcium carbonate | 500 mg Tablet
Carbamazepine | 200 mg Tablet
Carboxymethylcellulose | 0.5% Eye Drops
Cefixime | 200 mg Tablet
Cefpodoxime | 200 mg Tablet
Ceftriaxone | 1 g Injection
Cefuroxime | 500 mg Tablet
Cephalexin | 500 mg Capsule
Cetirizine | 10 mg Tablet | 5 mg/5 ml Syrup
Chlorhexidine | 0.2% Mouthwash
Chlorthalidone | 12.5 mg Tablet
Cholecalciferol | 60000 IU Capsule | 60000 IU Sachet
Ciprofloxacin | 500 mg Tablet | 0.3% Eye Drops
Clindamycin | 300 mg Capsule | 1% Gel
Clonazepam | 0.5 mg Tablet
Clopidogrel | 75 mg Tablet
Clotrimazole | 1% Cream | 100 mg Pessary
Dapagliflozin | 10 mg Tablet
Dexamethasone | 4 mg/ml Injection
Dextromethorphan | 10 mg/5 ml Syrup
Diclofenac | 50 mg Tablet | 1% Gel | 100 mg Patch
Dicyclomine | 10 mg Tablet
Domperidone | 10 mg Tablet
Doxycycline | 100 mg Capsule
Enalapril | 5 mg Tablet
Escitalopram | 10 mg Tablet
Esomeprazole | 40 mg Tablet
Famotidine | 20 mg Tablet
Ferrous sulphate | 200 mg Tablet
Fexofenadine | 120 mg Tablet
Fluconazole | 150 mg Tablet
Fluoxetine | 20 mg Capsule
Fluticasone | 50 mcg Nasal Spray
Folic acid | 5 mg Tablet
Furosemide | 40 mg Tablet
Gabapentin | 300 mg Capsule
Gliclazide | 80 mg Tablet
Glimepiride | 1 mg Tablet | 2 mg Tablet
Hydrochlorothiazide | 12.5 mg Tablet
Hydrocortisone | 1% Cream
Ibuprofen | 400 mg Tablet | 100 mg/5 ml Suspension
Insulin glargine | 100 IU/ml Injection
Ipratropium | 500 mcg Respule
Ispaghula husk | 3.5 g Sachet
Ivermectin | 12 mg Tablet
Ketoconazole | 2% Shampoo
Lactulose | 10 g/15 ml Solution
Levetiracetam | 500 mg Tablet
Levocetirizine | 5 mg Tablet
Levofloxacin | 500 mg Tablet
Levothyroxine | 25 mcg Tablet | 50 mcg Tablet | 100 mcg Tablet
Loperamide | 2 mg Capsule
Losartan | 50 mg Tablet
Mefenamic acid | 500 mg Tablet
Metformin | 500 mg Tablet | 1000 mg Tablet
Methylcobalamin | 1500 mcg Tablet
Metoprolol | 25 mg Tablet | 50 mg Tablet
Metronidazole | 400 mg Tablet
Montelukast | 10 mg Tablet
Multivitamin | Capsule
Mupirocin | 2% Ointment
Naproxen | 250 mg Tablet
Nitrofurantoin | 100 mg Capsule
Omeprazole | 20 mg Capsule
Ondansetron | 4 mg Tablet | 2 mg/5 ml Syrup
Oral rehydration salts | 21 g Sachet
Pantoprazole | 40 mg Tablet | 40 mg Injection
Paracetamol | 650 mg Tablet | 500 mg Tablet | 120 mg/5 ml Syrup | 100 mg/ml Drops | 170 mg Suppository
Permethrin | 5% Cream
Prednisolone | 5 mg Tablet | 20 mg Tablet
Pregabalin | 75 mg Capsule
Propranolol | 40 mg Tablet
Ramipril | 5 mg Tablet
Rosuvastatin | 10 mg Tablet
Salbutamol | 100 mcg Inhaler | 2.5 mg Respule | 2 mg/5 ml Syrup
Sertraline | 50 mg Tablet
Sitagliptin | 100 mg Tablet
Sodium chloride | 0.65% Nasal Drops
Spironolactone | 25 mg Tablet
Tamsulosin | 0.4 mg Capsule
Telmisartan | 40 mg Tablet
Terbinafine | 250 mg Tablet | 1% Cream
Tramadol | 50 mg Capsule
Tranexamic acid | 500 mg Tablet
Xylometazoline | 0.1% Nasal Spray
Zinc sulphate | 20 mg Tablet
`

/**
 * Derives the id from the full product name, so other modules can compute it without a lookup.
 * "Betamethasone 0.1% Cream" becomes med-betamethasone-0-1-cream. Names that differ only in
 * punctuation or case would get the same id.
 */
export const medicineId = (name: string) => `med-${slug(name)}`

/**
 * Makes one entry per product, not per row: the five products of Paracetamol become five medicines
 * with the same generic_name. Table order matters, because search keeps it among equally ranked
 * matches: "paracetamol" lists the 650 mg tablet first.
 */
export const medicines = rowsOf(table).flatMap(([generic = '', ...products]) =>
  products.map((product) => {
    const name = `${generic} ${product}`
    // "600 mg Effervescent Tablet" gives Tablet, "0.65% Nasal Drops" gives Drops, and the single
    // word "Capsule" is its own form. split returns at least one element, so the assertion holds.
    // The form is also the dosage unit, except that syrups, suspensions and solutions are measured
    // in ml.
    const form = product.split(' ').at(-1)!
    return {
      id: medicineId(name),
      name,
      generic_name: generic,
      product_type: form,
      dosage: { unit_name: /Syrup|Suspension|Solution/.test(form) ? 'ml' : form, dosage_form: form },
    }
  }),
)

/** What a drug allergy is recorded against. */
export const substances = [
  ...rowsOf(table).map(([generic = '']) => generic),
  'Penicillin',
  'Sulfonamides',
].map((name) => ({ id: `drug-${slug(name)}`, name }))
